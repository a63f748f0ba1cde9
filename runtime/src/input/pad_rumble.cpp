/*
 * Keeps the vibration switch in one atomic flag, without a lock.
 */
#include "input/pad_rumble.h"

#include <atomic>

namespace {
std::atomic<bool> g_rumbleEnabled{true};
}

void PAD_HLE_SetRumbleEnabled(bool enabled) { g_rumbleEnabled = enabled; }
bool PAD_HLE_RumbleEnabled() { return g_rumbleEnabled; }
