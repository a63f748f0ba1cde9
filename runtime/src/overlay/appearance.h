// How the overlay looks: fonts, colours and sizes.
//
// Lengths are given in heights of the text, and that follows the window: everything fits into a
// small one, and a large one can be read from the sofa. Main thread.
#pragma once

#include <imgui.h>

#include <filesystem>

#include "platform/types.h"

namespace settings_overlay {

inline f32 Em(f32 count = 1) { return count * ImGui::GetFontSize(); }

// Before each of ImGui's frames; does nothing while one is open.
void FollowWindowSize();

// The file of a bold font with the arrows that keys are named after; empty: the system has none.
std::filesystem::path FindBoldFont();
// For the texts of the game's own picture; null: the system has no such font.
ImFont* HudFont();

namespace colors {
inline constexpr ImVec4 kAccent{0.376f, 0.839f, 1, 1};
inline constexpr ImVec4 kGood{0.4f, 1, 0.4f, 1};
inline constexpr ImVec4 kActive{0.4f, 0.9f, 0.4f, 1};
inline constexpr ImVec4 kProblem{1, 0.65f, 0.3f, 1};
inline constexpr ImVec4 kSlow{1, 0.75f, 0.25f, 1};
}  // namespace colors

}  // namespace settings_overlay
