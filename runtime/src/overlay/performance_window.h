// Frame rate, load of the machine and the renderer's costs, in a small window over the game (F9),
// and the note that a profile is being recorded. Main thread, in the drawing pass.
#pragma once

namespace settings_overlay {

// Whoever changes it needs do no more: the next drawing pass stores it.
extern bool g_showPerformanceDiagnostics;

// Before each presented frame, whether shown or not: follows the window's visibility. True when
// DrawPerformance() has something to draw.
bool PreparePerformance();
void DrawPerformance();

}  // namespace settings_overlay
