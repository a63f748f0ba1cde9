/*
 * Checks that a translated function serves the address before a context is set up, then calls it
 * with r3 and r4 placed in that context.
 */
#include "input/guest_callback.h"

#include <stdexcept>

#include "guest_dispatch.h"
#include "os/guest_handlers.h"

void RunRemoteCallback(u32 function, u32 r3, u32 r4, const char* notTranslated) {
  if (!TranslatedFunctionRegistry::FindByAddressPtrSlow(function)) {
    throw std::runtime_error(notTranslated);
  }
  GuestInterruptCallbackContext callback;
  const DeferredGuestCallbacks deferred;
  callback.Context()->gpr[3] = r3;
  callback.Context()->gpr[4] = r4;
  InvokeIndirectCpu(function, callback.Context());
}
