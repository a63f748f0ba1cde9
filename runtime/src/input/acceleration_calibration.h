// The calibration that a real remote would bring along. Main thread.
#pragma once

// Gives the game's two records of it plausible values where they are still empty.
void EnsureVirtualAccCalibration();
