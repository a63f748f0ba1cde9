/*
 * Draws a window with one snapshot of the emulated remote: roll, depth, camera points,
 * accelerations, pointer and buttons. DrawRemoteMotionPanel reads the snapshot and hands it, or
 * single values of it, to the helpers. Each drawing starts at the layout cursor, paints into the
 * window's draw list and then reserves its area with a Dummy, because shapes in a draw list don't
 * move the cursor. Sizes are multiples of Unit(), which follows the window's font scale, so that
 * scale has to be set before the first helper runs.
 */
#include "overlay/remote_motion_panel.h"

#include <algorithm>
#include <cmath>

#include "input/kpad_sample.h"
#include "input/remote_debug.h"
#include "overlay/appearance.h"
#include "overlay/notices.h"
#include "overlay/overlay_windows.h"

namespace settings_overlay {
namespace {

using Snapshot = KelvaneRemoteDebug::Snapshot;

// In ImGui's default packing the bytes are alpha, blue, green, red from the top: 0xff3c5aff is red
// 255, green 90, blue 60.
constexpr ImU32 kOutline = 0xff969696, kFaint = 0xff5a5a5a, kBody = 0xffebebeb;
constexpr ImU32 kStrong = 0xff3c5aff, kCalm = 0xffffc878, kJoin = 0xffa07850;
constexpr f32 kDegrees = 57.29578f;

// The drawings were laid out for letters of 13 pixels and grow with them.
f32 Unit() { return ImGui::GetFontSize() / 13; }

ImDrawList& List() { return *ImGui::GetWindowDrawList(); }

void DrawRoll(f32 roll) {
  ImGui::BeginGroup();
  ImGui::Text("Roll %+.0f degrees", roll * kDegrees);
  const f32 unit = Unit();
  const ImVec2 corner = ImGui::GetCursorScreenPos();
  const ImVec2 center(corner.x + 55 * unit, corner.y + 55 * unit);
  const f32 sine = std::sin(roll) * unit, cosine = std::cos(roll) * unit;
  // Turns a point of the upright body by the roll; the unit is already in sine and cosine. Screen
  // y grows downwards, so a positive roll turns anticlockwise: at 90 degrees the point (0, -18)
  // lands 18 units left of the centre.
  const auto at = [&](f32 across, f32 along) {
    return ImVec2(center.x + across * cosine + along * sine,
                  center.y - across * sine + along * cosine);
  };
  List().AddCircle(center, 50.6f * unit, kOutline, 48);
  List().AddLine({center.x - 50.6f * unit, center.y}, {center.x + 50.6f * unit, center.y}, kFaint);
  List().AddQuadFilled(at(-20, -32), at(20, -32), at(20, 32), at(-20, 32), kBody);
  List().AddCircleFilled(at(0, -18), 6 * unit, kStrong);
  ImGui::Dummy({110 * unit, 110 * unit});
  ImGui::EndGroup();
}

void DrawDepth(f32 distance) {
  // Has to change together with the limits of `share`: distance 1 gives 0.75 / 1.75 = 0.4286, and
  // 110 * (1 - 0.4286) = 62.857.
  constexpr f32 kHeight = 110, kReference = 62.857f;  // the level of distance 1
  ImGui::BeginGroup();
  ImGui::Text("Depth %.2f", distance);
  const f32 unit = Unit();
  const ImVec2 top = ImGui::GetCursorScreenPos();
  const auto at = [&](f32 x, f32 y) { return ImVec2(top.x + x * unit, top.y + y * unit); };
  // Distance 0.25 lies at the bottom and 2 at the top. What is beyond them stays at the end of the
  // bar, while the text shows the true number.
  const f32 share = std::clamp((distance - 0.25f) / 1.75f, 0.0f, 1.0f);
  const f32 level = kHeight * (1 - share);
  List().AddRect(at(0, 0), at(22, kHeight), kOutline);
  // The fill runs from the reference line to the level, upwards or downwards, so its corners are
  // sorted first.
  List().AddRectFilled(at(2, std::min(level, kReference)), at(20, std::max(level, kReference)),
                       distance < 1 ? kStrong : kCalm);
  List().AddLine(at(-4, kReference), at(26, kReference), kBody, 2);
  List().AddText(at(28, 0), kOutline, "far");
  List().AddText({at(28, 0).x, at(0, kHeight).y - ImGui::GetTextLineHeight()}, kOutline, "screen");
  ImGui::Dummy({86 * unit, kHeight * unit});
  ImGui::EndGroup();
}

void DrawCamera(const Snapshot& now) {
  // Camera positions count to 1024 across and the frame is 136 units wide, so 512 lands at 68. The
  // same scale serves both directions, and the height of 102 units stands for 768.
  constexpr f32 kPerPixel = 136.0f / 1024;
  ImGui::BeginGroup();
  ImGui::Text("IR camera %s", now.irValid ? "(2 points)" : "(no points)");
  const f32 unit = Unit();
  const ImVec2 corner = ImGui::GetCursorScreenPos();
  const auto at = [&](f32 x, f32 y) { return ImVec2(corner.x + x * unit, corner.y + y * unit); };
  List().AddRect(corner, at(136, 102), kOutline);
  if (now.irValid) {
    const ImVec2 first = at(now.irDots[0] * kPerPixel, now.irDots[1] * kPerPixel);
    const ImVec2 second = at(now.irDots[2] * kPerPixel, now.irDots[3] * kPerPixel);
    // Points outside the camera's range would otherwise be drawn over the neighbouring parts.
    // Needs its PopClipRect.
    List().PushClipRect(corner, at(136, 102), true);
    List().AddLine(first, second, kJoin);
    List().AddCircleFilled(first, 4 * unit, kCalm);
    List().AddCircleFilled(second, 4 * unit, kCalm);
    List().PopClipRect();
  }
  ImGui::Dummy({136 * unit, 102 * unit});
  ImGui::Text("Horizon %+.2f %+.2f", now.horizon[0], now.horizon[1]);
  ImGui::EndGroup();
}

void DrawAxis(const char* name, f32 value) {
  ImGui::TextUnformatted(name);
  ImGui::SameLine(0, 4 * Unit());
  const f32 unit = Unit();
  const f32 height = ImGui::GetTextLineHeight();
  const ImVec2 corner = ImGui::GetCursorScreenPos();
  const f32 middle = corner.x + 45 * unit;
  // Half the bar stands for 3: a value of 1.5 fills 22.5 of the 45 units to the right, and -3 or
  // less the whole left half.
  const f32 end = middle + 45 * unit * std::clamp(value / 3, -1.0f, 1.0f);
  List().AddRect(corner, {corner.x + 90 * unit, corner.y + height}, kOutline);
  // The colour goes by the size without the sign, and 1 g of gravity alone stays below the limit.
  List().AddRectFilled({std::min(middle, end), corner.y + 1},
                       {std::max(middle, end), corner.y + height - 1},
                       std::fabs(value) > 1.2f ? kStrong : kCalm);
  List().AddLine({middle, corner.y}, {middle, corner.y + height}, kFaint);
  ImGui::Dummy({90 * unit, height});
  ImGui::SameLine(0, 4 * unit);
  ImGui::Text("%+.2f", value);
}

void DrawAcceleration(const char* label, const f32 (&value)[3]) {
  constexpr const char* kAxes[] = {"x", "y", "z"};
  const f32 left = ImGui::GetCursorPosX();
  ImGui::TextUnformatted(label);
  // Counted from the window's edge and not from the end of the label, so that the axes of both
  // lines stand under each other.
  ImGui::SameLine(left + 90 * Unit());
  for (int i = 0; i < 3; ++i) {
    if (i > 0) ImGui::SameLine(0, 14 * Unit());
    DrawAxis(kAxes[i], value[i]);
  }
}

void DrawPointer(const Snapshot& now) {
  ImGui::Text("Stick %+.2f %+.2f", now.stick[0], now.stick[1]);
  ImGui::SameLine();
  if (now.pointerValid) {
    ImGui::Text("   Pointer %+.2f %+.2f", now.pointer[0], now.pointer[1]);
  } else {
    ImGui::TextDisabled("   Pointer outside the window");
  }
  if (now.lookActive) {
    ImGui::Text("Mouse: camera (yaw %+.2f, pitch %+.1f deg, turn speed %.2f)", now.lookFactor,
                now.lookPitch * kDegrees, now.lookSpeed);
  } else {
    ImGui::TextDisabled("Mouse: absolute pointer");
  }
}

void DrawButtons(u32 held) {
  using namespace WiiRemoteInput;
  constexpr std::pair<const char*, u32> kButtons[] = {
      {"A", kA},       {"B", kB},       {"+", kPlus},     {"-", kMinus}, {"1", kOne},
      {"2", kTwo},     {"HOME", kHome}, {"Z", kZ},        {"C", kC},     {"Up", kUp},
      {"Down", kDown}, {"Left", kLeft}, {"Right", kRight}};
  for (const auto& [name, bit] : kButtons) {
    // A starts the line and the others join it, so A must remain the first entry.
    if (bit != kA) ImGui::SameLine();
    const ImVec4 color =
        (held & bit) != 0 ? ImVec4(0.43f, 0.9f, 0.43f, 1) : ImVec4(0.45f, 0.45f, 0.45f, 1);
    ImGui::TextColored(color, "%s", name);
  }
}

}  // namespace

void DrawRemoteMotionPanel() {
  Snapshot now;
  // The flag comes first: a closed panel doesn't read a snapshot.
  if (!g_showRemoteMotion || !KelvaneRemoteDebug::Read(now)) return;
  const NoticeWindow window("Remote Motion", {10, ImGui::GetIO().DisplaySize.y - 10}, {0, 1},
                            0.65f);
  // Five columns of numbers must fit into the smallest window.
  ImGui::SetWindowFontScale(0.8f);
  ImGui::TextUnformatted("Wii Remote / Nunchuk (keyboard)  F6");
  ImGui::Separator();
  DrawRoll(now.roll);
  ImGui::SameLine(0, 16 * Unit());
  DrawDepth(now.distance);
  ImGui::SameLine(0, 16 * Unit());
  DrawCamera(now);
  ImGui::Separator();
  DrawAcceleration("Wiimote (g)", now.remoteAcc);
  DrawAcceleration("Nunchuk (g)", now.nunchukAcc);
  ImGui::Separator();
  DrawPointer(now);
  DrawButtons(now.buttons);
}

}  // namespace settings_overlay
