// Lines about the picture that the panel with all settings and the short menu have in common.
// Main thread, inside a window.
#pragma once

#include <span>

#include "platform/types.h"

namespace settings_overlay {

struct Resolution {
  const char* label;      // among all settings
  const char* menuLabel;  // in the short menu
  f32 multiplier;         // of the console's; 0: as the window wants it
};
inline constexpr Resolution kResolutions[] = {
    {"Monitor / window native (recommended)", "Auto (window size)", 0},
    {"Original Wii 640x456 (1x)", "Native (1x)", 1},
    {"1.5x", "1.5x", 1.5f},
    {"2x (1280x912)", "2x", 2},
    {"3x (1920x1368)", "3x", 3},
    {"4x (2560x1824)", "4x", 4},
    {"6x", "6x", 6},
    {"8x", "8x", 8}};
// The current one; null when it is none of these.
const Resolution* CurrentResolution();

void DrawDisplayMode();
// The choices are none, 120 and 180 images a second.
void DrawInterpolation(const char* label, std::span<const char* const, 3> choices);

}  // namespace settings_overlay
