// The player's switch for vibration. Any thread.
#pragma once

void PAD_HLE_SetRumbleEnabled(bool enabled);
bool PAD_HLE_RumbleEnabled();  // true until it is set
