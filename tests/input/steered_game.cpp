// The real program around a small game that reads the remote and walks, with a player at its
// window.
//
// The player works the window as the display server would, looks for the effect in the game's
// memory and says what he found; the test reads that.
#include <X11/keysym.h>

#include <array>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <thread>

#include "guest_memory.h"
#include "guest_system.h"
#include "input/mouse_look.h"
#include "remote.h"
#include "sample_calls.h"
#include "tests/input/player_eyes.h"
#include "tests/support/player_input.h"
#include "walk.h"

namespace {

// Lets two threads test the way from window to game. The guest function at the end is the game:
// once a retrace it reads the remote, notes changed buttons in g_seen and walks if asked. Play
// runs beside it, sends input to the window and waits for the effect in g_seen or in guest memory.
// It calls no guest code itself but asks through g_walks and g_ends, which the game's loop looks
// at. Play sets g_ends even after an exception, or the loop would never stop.
std::atomic<bool> g_walks{false};
std::atomic<bool> g_ends{false};

// The last change of the held buttons, as the game saw it.
struct Seen {
  std::atomic<u32> held{0};
  std::atomic<u32> retrace{0};
  std::atomic<s64> time{0};
  std::atomic<u32> changes{0};
} g_seen;

// ---- The player

f32 Real(u32 address) { return std::bit_cast<f32>(Memory::Read32(address)); }

// Compares the whole word, so an extra button fails too: space and the left button together must
// give exactly 0x0400 + 0x0800 = 0x0C00.
bool Holds(u32 buttons) {
  return Wait([=] { return g_seen.held == buttons; });
}
bool Points(f32 x, f32 y) {
  return Wait([=] {
    return std::fabs(Real(Remote::kRecord + 0x20) - x) < 0.01f &&
           std::fabs(Real(Remote::kRecord + 0x24) - y) < 0.01f;
  });
}
bool Looks(f32 yaw, f32 pitch) {
  return Wait([=] {
    return std::fabs(Real(Walk::yaw.address) - yaw) < 0.002f &&
           std::fabs(Real(Walk::pitch.address) - pitch) < 0.002f;
  });
}

void PressEverything(PlayerInput& hands) {
  hands.Key(XK_space, true);
  Say("B follows the space bar", Holds(0x0400));
  hands.Button(1, true);
  Say("A follows the left button", Holds(0x0C00));
  hands.Key(XK_w, true);
  Say("the stick follows W", Wait([] { return Real(Remote::kRecord + 0x64) == 1; }));
  hands.Focus(false);
  Say("losing the focus releases all",
      Holds(0) && Wait([] { return Real(Remote::kRecord + 0x64) == 0; }));
  // Let go only now, so that the release seen above can come from nothing but the loss of the
  // focus.
  hands.Key(XK_space, false);
  hands.Button(1, false);
  hands.Key(XK_w, false);
  hands.Focus(true);
}

void PressKeysOfTheWindow(PlayerInput& hands) {
  const auto tap = [&](unsigned long key) {
    hands.Key(key, true);
    Pause(50);
    hands.Key(key, false);
    Pause(50);
  };
  const u32 before = g_seen.changes;
  hands.Key(XK_Alt_L, true);
  tap(XK_Return);
  tap(XK_Return);
  hands.Key(XK_Alt_L, false);
  Say("Alt+Return is not the game's", g_seen.changes == before);
  tap(XK_Return);
  // One tap makes two changes, down and up.
  Say("Return is", Wait([&] { return g_seen.changes == before + 2; }));

  hands.Focus(true);
  const bool looks = KelvaneMouseLook::Enabled();
  hands.Key(XK_l, true);
  Say("L switches mouse look", Wait([&] { return KelvaneMouseLook::Enabled() != looks; }));
  // The L goes up while the window has no focus. If it still counted as down afterwards, the next
  // tap would not switch.
  hands.Focus(false);
  Pause(50);
  hands.Key(XK_l, false);
  hands.Focus(true);
  Pause(50);
  tap(XK_l);
  Say("and again after a loss of the focus",
      Wait([&] { return KelvaneMouseLook::Enabled() == looks; }));
}

void Minimise(PlayerInput& hands) {
  const u32 before = Memory::Read32(kRetraceCount);
  hands.Show(false);
  Pause(2000);
  hands.Show(true);
  Pause(500);
  const u32 retraces = Memory::Read32(kRetraceCount) - before;
  std::fprintf(stderr, "[player] retraces=%u while minimised for 2 s and half a second after\n",
               retraces);
  // At 60 retraces a second the half second after accounts for about 30, while making up for the 2
  // seconds would add some 120.
  Say("a pause is not caught up", retraces < 60);
  hands.Focus(true);
}

// Presses and releases a key at all moments between two retraces.
void MeasureDelay(PlayerInput& hands) {
  constexpr int kTimes = 120;
  int late = 0, missed = 0;
  s64 sum = 0, worst = 0;
  for (int i = 0; i < kTimes; ++i) {
    // The steps of 139 µs add up to 16.7 ms over 120 rounds, one retrace at 60 a second, so the
    // inputs are spread over its whole length.
    platform::SleepUntil(platform::SteadyNanos() + 20 * kMillisecond + i * 139'000);
    const bool down = i % 2 == 0;
    const s64 pressed = platform::SteadyNanos();
    hands.Key(XK_1, down);
    // Read after the key was sent: if the count is 500 here, the game may notice at 500 or 501,
    // and 502 is late.
    const u32 retrace = Memory::Read32(kRetraceCount);
    if (!Holds(down ? 0x0200 : 0)) {
      ++missed;
      continue;
    }
    // The retrace that was going on ends with the next count, and there the game must know.
    if (g_seen.retrace > retrace + 1) ++late;
    const s64 delay = g_seen.time - pressed;
    sum += delay;
    worst = std::max(worst, delay);
  }
  std::fprintf(stderr, "[player] inputs=%d missed=%d late=%d average_ms=%.2f worst_ms=%.2f\n",
               kTimes, missed, late, static_cast<f64>(sum) / kTimes / kMillisecond,
               static_cast<f64>(worst) / kMillisecond);
}

void LookAround(PlayerInput& hands) {
  // A pixel turns the view by 0.2 degrees, here in radians.
  constexpr f32 kPixel = 0.2f * 3.14159265f / 180;
  g_walks = true;
  Wait([] { return g_seen.retrace != 0; });
  Pause(100);                     // until the cursor is caught
  for (int i = 0; i < 40; ++i) {  // far beyond the window's edge
    hands.MoveBy(50, 0);
    Pause(20);
  }
  // 40 moves of 50 pixels are 400 degrees, so this also shows that the yaw is not wrapped after a
  // full turn.
  Say("the mouse turns the view", Looks(-2000 * kPixel, 0));
  hands.MoveBy(0, -50);
  Say("the mouse raises the view", Looks(-2000 * kPixel, 50 * kPixel));
  g_walks = false;
  Pause(400);
}

void Play() {
  try {
    PlayerInput hands("Lantern Garden", 60);
    hands.Focus(true);
    // 214 / 427 - 1 = -0.499 and 360 / 240 - 1 = 0.5, for a window of 854 by 480; Points allows
    // 0.01.
    hands.MoveTo(214, 360);
    Say("the pointer follows the mouse", Points(-0.5f, 0.5f));
    PressEverything(hands);
    MeasureDelay(hands);
    LookAround(hands);
    PressKeysOfTheWindow(hands);
    Minimise(hands);
    hands.MoveTo(640, 120);
    Say("the pointer is back", Points(0.5f, -0.5f));
  } catch (const std::exception& error) {
    std::fprintf(stderr, "[player] %s\n", error.what());
  }
  g_ends = true;
}

// ---- The game

void FillSystemWords(CpuContext* c) {
  c->msr = 0x9032;
  sw(kCurrentContext, kMainThread);
  sw(kCurrentThread, kMainThread);
  sw(0x8067E4D0, kHandlerTable);
  sw(kHandlerTable + 24 * 4, 0x80012150);
  sth(kMainThread + Thread::kState, Thread::kRunning);
  sw(kMainThread + Thread::kPriority, 16);
}

// A callback that doesn't exist, for the remote's arrival or for its state.
void FailOnRequest(CpuContext* c) {
  const char* callback = std::getenv("OXBARROW_TEST_CALLBACK");
  if (!callback) return;
  if (std::string_view(callback) == "arrival") {
    sw(Remote::kConnectCallback, 0x80012FF0);
    // Doesn't return: the missing callback is expected to end the program during one of these
    // waits.
    for (;;) {
      r(3) = kRetraceQueue;
      CALL(80012130);
    }
  }
  r(3) = 0;
  r(4) = 0;
  r(5) = 0x80012FF0;
  CALL(804F6A2C);
}

void NoteSample() {
  if (g_seen.held == Remote::held) return;
  // The buttons are stored after time and retrace, because MeasureDelay waits for the buttons and
  // then reads the other two.
  g_seen.time = platform::SteadyNanos();
  g_seen.retrace = lw(kRetraceCount);
  g_seen.held = Remote::held;
  ++g_seen.changes;
}

}  // namespace

G(80006320) {
  const Frame frame(c, 0x20);
  FillSystemWords(c);
  CALL(8001251C);
  FailOnRequest(c);
  std::thread player(Play);
  bool walks = false;
  while (!g_ends) {
    r(3) = kRetraceQueue;
    CALL(80012130);
    CALL(80012514);
    NoteSample();
    if (g_walks != walks) {
      // Remembered here so that the calls to start and stop are made once for each change, not at
      // each retrace.
      walks = g_walks;
      walks ? CALL(80012580) : CALL(80012584);
    }
    if (walks) {
      r(3) = 1;
      CALL(80012588);
    }
  }
  player.join();
  r(3) = 0;
}
