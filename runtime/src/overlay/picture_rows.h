// Lines about the picture that the panel with all settings and the short menu have in common.
// Main thread, inside a window.
#pragma once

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

struct ImageRate {
  const char* label;  // as above
  const char* menuLabel;
  u32 imagesPerSecond;  // 0: the game's own
};
inline constexpr ImageRate kImageRates[] = {{"Off (60 images/s)", "Off", 0},
                                            {"120 images/s (1 in-between)", "120 FPS", 120},
                                            {"180 images/s (2 in-between)", "180 FPS", 180}};
// `choice`: by which of its labels a rate is called here.
void DrawInterpolation(const char* label, const char* ImageRate::*choice);

void DrawDisplayMode();

}  // namespace settings_overlay
