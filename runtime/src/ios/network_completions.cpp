/*
 * Passes the call to the installed hook; without one, returns false.
 */
#include "ios/guest_completions.h"

bool Network_HLE_ProcessCompletions(CpuContext* context) {
  return g_networkCompletionHook && g_networkCompletionHook(context);
}
