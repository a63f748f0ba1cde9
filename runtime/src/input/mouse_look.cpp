/*
 * Carries the mouse's movement from the window to the game's step and decides when the cursor is
 * caught. AddMotion gathers movement, SampleCursor hands it on with a sample of the remote, and
 * TakeTurn and TakePitch each use up one axis through a smoothing filter. ServiceHost compares
 * what is wanted with what is so, and has to be called regularly, because the game's permission
 * simply runs out with time. The movements are plain values for one thread, while switch, focus,
 * capture and deadlines are atomics.
 */
#include "input/mouse_look.h"

#include <algorithm>
#include <iostream>

#include "config/user_config.h"
#include "diagnostics/trace_budget.h"
#include "input/host_cursor.h"
#include "input/input_blocked.h"
#include "input/mouse_look_state.h"
#include "platform/precise_sleep.h"

namespace KelvaneMouseLook {

LookState g_look;

namespace {

f32 InRange(f32 value, f32 low, f32 high) {
  return value >= low ? std::min(value, high) : low;  // not-a-number becomes the lowest
}

// Not the setting itself: the environment only decides how the game begins, then the player does.
std::atomic<bool>& IsOn() {
  static std::atomic<bool> on{RuntimeConfigFile::Get().mouse_look.Value()};
  return on;
}

std::atomic<bool> g_focused{true};
std::atomic<bool> g_capturing{false};
std::atomic<s64> g_lastToggle{0};
u32 g_window = 0;

Motion g_arrived;  // since the last sample
Motion g_sampled;  // not used by the game yet
Motion g_smooth;

// Smoothing delays movement but loses none. At 0.5, a sample of 10 from rest gives 5, then 2.5,
// then 1.25 while nothing new arrives, which adds up to 10.
f32 Take(f32& sampled, f32& smooth) {
  smooth = sampled + Smoothing() * (smooth - sampled);
  sampled = 0;
  return smooth;
}

// Movement gathered before the change is dropped, so it can't turn the view afterwards.
void SetCapturing(bool capturing) {
  g_capturing = capturing;
  DropMotion();
  static TraceBudget trace(32);
  if (trace.Take()) {
    std::cerr << "[runtime] [kelvane-mouse-look] capture=" << capturing << std::endl;
  }
}

}  // namespace

bool Enabled() { return IsOn(); }

void SetEnabled(bool enabled) {
  IsOn() = enabled;
  RuntimeConfigFile::Get().mouse_look.Set(enabled);
}

f32 SensitivityDegPerPixel() {
  return InRange(RuntimeConfigFile::Get().mouse_look_sensitivity.Value(), 0.02f, 1);
}

f32 Smoothing() { return InRange(RuntimeConfigFile::Get().mouse_look_smoothing.Value(), 0, 0.9f); }

void Toggle() {
  const bool enabled = !Enabled();
  SetEnabled(enabled);
  // Otherwise the rest of an old movement would still turn the view after the next switching on.
  if (!enabled) DropMotion();
  g_lastToggle = NowNanoseconds();
  std::cerr << "[runtime] [kelvane-mouse-look] hotkey: " << (enabled ? "on" : "off") << std::endl;
}

void NoteWindow(u32 window) {
  // An id of 0 stands for no window and leaves the last known one in place.
  if (window != 0) g_window = window;
}

void NoteFocus(bool focused) {
  g_focused = focused;
  if (!focused) DropMotion();
}

bool HostAllowsLook() {
  return RuntimeConfigFile::KelvaneKeyboardMouseMode() && Enabled() && g_focused &&
         !InputBindings::InputBlocked();
}

void ServiceHost() {
  const bool wanted =
      Active() && HostAllowsLook() && g_window != 0 && Cursor().WindowSize(g_window).has_value();
  if (wanted == g_capturing) return;
  if (!wanted) {
    Cursor().Release();
    SetCapturing(false);
  } else if (Cursor().Catch(g_window)) {
    SetCapturing(true);
  }
}

void AddMotion(f32 x, f32 y) {
  g_arrived.x += x;
  g_arrived.y += y;
}

void SampleCursor() {
  if (!g_capturing) return;
  g_sampled.x += g_arrived.x;
  g_sampled.y += g_arrived.y;
  g_arrived = {};
}

f32 TakeTurn() { return Take(g_sampled.x, g_smooth.x); }
f32 TakePitch() { return Take(g_sampled.y, g_smooth.y); }
void DropPitch() { g_arrived.y = g_sampled.y = g_smooth.y = 0; }
void DropMotion() { g_arrived = g_sampled = g_smooth = {}; }

bool Capturing() { return g_capturing; }
bool Active() { return NowNanoseconds() < g_look.activeUntil; }
bool Eligible() { return NowNanoseconds() < g_look.eligibleUntil; }
s64 LastToggleNs() { return g_lastToggle; }
s64 NowNanoseconds() { return platform::SteadyNanos(); }

LookSnapshot Snapshot() {
  return {Active(), Capturing(), g_look.factor, g_look.pitch, g_look.speed};
}

}  // namespace KelvaneMouseLook
