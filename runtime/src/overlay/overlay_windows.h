// What the overlay's files share: which windows are open, and the drawing pass that is going on.
// Main thread.
#pragma once

#include "platform/types.h"

namespace settings_overlay {

inline bool g_topBarVisible = false;       // the short menu, F10
inline bool g_kelvaneOptionsOpen = false;  // all settings, F1
inline bool g_exitPromptOpen = false;
inline bool g_showRemoteMotion = false;  // F6

inline u64 g_drawingPass = 0;  // counts them

}  // namespace settings_overlay
