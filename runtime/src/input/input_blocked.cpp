/*
 * Keeps one flag under g_mutex; code that already holds the lock must use g_inputBlocked directly,
 * since std::mutex can't be locked twice.
 */
#include "input/input_blocked.h"

namespace InputBindings {

std::mutex g_mutex;
bool g_inputBlocked = false;

void SetInputBlocked(bool blocked) {
  const std::lock_guard lock(g_mutex);
  g_inputBlocked = blocked;
}

bool InputBlocked() {
  const std::lock_guard lock(g_mutex);
  return g_inputBlocked;
}

}  // namespace InputBindings
