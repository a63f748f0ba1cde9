// The game's side of mouse look: when the player may look around, and where the movements go.
#include <fmt/format.h>

#include <algorithm>
#include <iostream>
#include <numbers>
#include <string>

#include "config/user_config.h"
#include "diagnostics/trace_budget.h"
#include "input/game_memory.h"
#include "input/mouse_look.h"
#include "input/mouse_look_state.h"
#include "input_hooks.h"

namespace KelvaneMouseLook {
namespace {

constexpr s64 kMillisecond = 1'000'000;
constexpr f32 kRadiansPerDegree = std::numbers::pi_v<f32> / 180;
constexpr f32 kLowestPitch = -0.5235988f;  // -30 degrees
constexpr f32 kHighestPitch = 0.6981317f;  // 40 degrees
constexpr f32 kNoCameraLimit = 1'000'000;  // degrees per second

// ---- The game's objects

namespace Player {
// Offsets in bytes from the player's address. The kTraced ones are only printed by TraceState.
enum Offset : u32 {
  kGround = 0x30C,
  kBodyState = 0x358,
  kViewState = 0x370,
  kTraced6B4 = 0x6B4,
  kSubState = 0x730,
  kEasedPitch = 0x77C,
  kPitch = 0x780,
  kFlags34EC = 0x34EC,  // 0x20: steers the view
  kCommands = 0x35C8,   // one byte each: not 0 while the command is allowed
  kPitchHeld = 0x3B40,
  kFlags3C18 = 0x3C18,  // 0x80: may not look around
  kEaseSpeed = 0x3C1C,
  kTurnWeight = 0x3C20,
  kTraced3E78 = 0x3E78,
};
}
// Indices into the bytes at kCommands. Both of a pair must be allowed.
constexpr u32 kTurnCommands[] = {2, 3};
constexpr u32 kPitchCommands[] = {55, 56};

constexpr u32 kCameraPitchSpeed = 0x3BC;
// Two singles in the tuning object; bit 0 of the selection picks one in TurnSpeed.
constexpr u32 kTurnSpeeds = 0x1D0;

// The turn speed's multiplier by the ground that the player stands on.
constexpr u32 kBySurface[] = {0, 4, 8, 12, 16, 24, 20, 28, 0, 0};
// The result is a byte offset into a table of singles: ground 5 gives 24, the seventh single. A
// ground beyond the list falls back to the first.
u32 SurfaceMultiplierOffset(u32 ground) {
  return ground < std::size(kBySurface) ? kBySurface[ground] : 0;
}

// The object with the game's speeds; nothing while there is none.
std::optional<u32> Tuning() {
  // A pointer that reads as 0 counts as no object too, so callers have a single case to check.
  const auto tuning = TryFollow(kGame.tuning.address, 0);
  return tuning.value_or(0) != 0 ? tuning : std::nullopt;
}

// A byte that can't be read counts as forbidden.
bool CommandAllowed(u32 player, u32 command) {
  return TryRead<u8>(player + Player::kCommands + command).value_or(0) != 0;
}
template <size_t N>
bool CommandsAllowed(u32 player, const u32 (&commands)[N]) {
  return std::all_of(std::begin(commands), std::end(commands),
                     [&](u32 command) { return CommandAllowed(player, command); });
}

std::optional<u32> SceneFlags(u32 scene) { return TryFollow(scene + 0x38, 0x34, 0x30, 0x38); }
// A scene that can't be read has just begun or is about to end.
bool IsCinematic(u32 scene) { return (SceneFlags(scene).value_or(~0u) & 0x20000000) != 0; }

// In doubt the answer is no: a value that can't be read closes the gate, and IsCinematic takes an
// unreadable scene as all flags set, hence as cinematic.
bool GameAllowsLook(u32 player, u32 scene) {
  const auto body = TryRead<u32>(player + Player::kBodyState);
  const auto view = TryRead<u32>(player + Player::kViewState);
  const auto held = TryRead<u8>(player + Player::kFlags3C18);
  const auto steers = TryRead<u8>(player + Player::kFlags34EC);
  if (!body || !view || !held || !steers) return false;
  return *body != 2 && *body != 3 && *view != 1 && *view != 3 && (*held & 0x80) == 0 &&
         (*steers & 0x20) != 0 && CommandsAllowed(player, kTurnCommands) && !IsCinematic(scene);
}

// Eligibility is noted before the host is asked, so Eligible still answers yes while mouse look is
// switched off or the window has no focus. Without further calls it lapses after 300 ms.
bool GateOpen(u32 player, u32 scene) {
  if (!GameAllowsLook(player, scene)) return false;
  g_look.eligibleUntil = NowNanoseconds() + 300 * kMillisecond;
  return HostAllowsLook();
}

// Turn and Pitch renew this while the gate is open. Once the deadline has passed, ServiceHost lets
// the cursor go.
void StayActive() { g_look.activeUntil = NowNanoseconds() + 250 * kMillisecond; }

// Radians per second at full turn input; 0: not known.
f32 TurnSpeed(u32 player) {
  const auto tuning = Tuning();
  const auto selection = TryFollow(kGame.tuningSelection.address, 0, 0x2864);
  const auto stage = TryFollow(kGame.stage.address, 0x142C);
  const auto ground = TryRead<u32>(player + Player::kGround);
  if (!tuning || !selection || !stage || !ground) return 0;
  // The stage picks one of three tables that lie 0x20 bytes apart, room for the eight singles at
  // offsets 0 to 28. A base speed of 2 with a multiplier of 0.5 gives 1 radian per second.
  const u32 multipliers = *stage == 1 ? 0xFC : *stage == 2 ? 0x11C : 0xDC;
  const auto base = TryRead<f32>(*tuning + kTurnSpeeds + 4 * (*selection & 1));
  const auto multiplier = TryRead<f32>(*tuning + multipliers + SurfaceMultiplierOffset(*ground));
  return base && multiplier ? *base * *multiplier : 0;
}

// ---- The pitch, which the host keeps while it steers

bool g_cameraExact = false;  // the pitch was written in this frame
// In radians. It follows the game's pitch while the gate is closed, so steering begins from where
// the view already is.
f32 g_pitch = 0;

// Converts sideways movement into the game's turn input, from -1 to 1, and puts it into
// floating-point register 1. When the gate is closed, or time or speed is unknown, the register
// keeps the game's own value.
void Turn(CpuContext& context, u32 player, u32 frameTime, u32 scene) {
  if (!GateOpen(player, scene)) {
    g_look.factor = 0;
    return;
  }
  StayActive();
  const f32 seconds = TryRead<f32>(frameTime).value_or(0);
  // Put this way round, the test also turns away not-a-number, and the division below never gets a
  // time of 0. The movement has not been taken yet and waits for the next call.
  if (!(seconds > 0)) return;
  // Taken before the speed is looked up, so a frame without a known speed uses up its movement
  // instead of saving it for a later jump.
  const f32 moved = TakeTurn();
  const f32 speed = TurnSpeed(player);
  g_look.speed = speed;
  if (!(speed > 0)) {
    static TraceBudget trace(4);
    if (trace.Take()) {
      std::cerr << "[runtime] [kelvane-mouse-look] turn speed unavailable; no yaw this frame"
                << std::endl;
    }
    return;
  }
  // The wanted angle as a share of what full input turns in this time. 10 units at 0.1 degrees are
  // 0.01745 radians; at 2 radians per second, 1/60 second of full input turns 0.0333, so the
  // factor is -0.52. Movement beyond full input is cut off, not carried over.
  const f32 factor = std::clamp(
      moved * -kRadiansPerDegree * SensitivityDegPerPixel() / (speed * seconds), -1.0f, 1.0f);
  g_look.factor = factor;
  SetFprDouble(context, 1, factor);
  // While the mouse rests, the game's own weight stays as it is.
  if (factor != 0 && Memory::Contains(player + Player::kTurnWeight, 4)) {
    Memory::WriteFloat32(player + Player::kTurnWeight, 0.5);
  }
  static TraceBudget trace(8);
  if (trace.Take()) {
    std::cerr << "[runtime] [kelvane-mouse-look] turn dx=" << moved << " dt=" << seconds
              << " speed=" << speed << " factor=" << factor << std::endl;
  }
}

// Writes the game's state when it has changed, for finding out why the mouse doesn't turn the view.
void TraceState(u32 player, u32 scene, bool open) {
  static std::string printed;
  static s64 nextAt = 0;
  static TraceBudget trace(400);
  const s64 now = NowNanoseconds();
  if (now < nextAt) return;
  const auto word = [player](u32 offset) { return TryRead<u32>(player + offset).value_or(0); };
  const auto byte = [player](u32 offset) { return TryRead<u8>(player + offset).value_or(0); };
  std::string line = fmt::format(
      "gate={} 358={} 370={} 730={} 3C18={:x} 34EC={:x} 3B40={:x} 6B4={:x} scene={:x} "
      "cmd2={:d} cmd3={:d} cmd55={:d} cmd56={:d} 3E78={:x}",
      open, word(Player::kBodyState), word(Player::kViewState), word(Player::kSubState),
      byte(Player::kFlags3C18), byte(Player::kFlags34EC), byte(Player::kPitchHeld),
      byte(Player::kTraced6B4), SceneFlags(scene).value_or(0), CommandAllowed(player, 2),
      CommandAllowed(player, 3), CommandAllowed(player, 55), CommandAllowed(player, 56),
      word(Player::kTraced3E78));
  // The comparison comes first, so an unchanged state takes nothing from the trace budget. The
  // pause of 250 ms starts only with a printed line.
  if (line == printed || !trace.Take()) return;
  std::cerr << "[runtime] [kelvane-mouse-look] state " << line << std::endl;
  printed = std::move(line);
  nextAt = now + 250 * kMillisecond;
}

// Adds the vertical movement to g_pitch and writes that over the game's pitch. The early ways out
// differ in what happens to movement: a closed gate drops all of it, a held or unreadable state
// leaves it waiting, and forbidden pitch commands drop only the vertical part.
void Pitch(u32 player, u32 scene) {
  const auto pitch = TryRead<f32>(player + Player::kPitch);
  // Cleared before anything can return, so LiftCameraLimit acts only after a call that got as far
  // as steering.
  g_cameraExact = false;
  const bool open = GateOpen(player, scene);
  TraceState(player, scene, open);
  if (!open) {
    // The game's value is clamped too, which keeps g_pitch within the limits from the first
    // steered frame on.
    if (pitch) g_pitch = std::clamp(*pitch, kLowestPitch, kHighestPitch);
    DropMotion();
    return;
  }
  StayActive();
  const bool readable =
      TryRead<u32>(player + Player::kViewState) && TryRead<u32>(player + Player::kSubState);
  // A flag that can't be read counts as held, and the pitch is left alone.
  if (!readable || TryRead<u8>(player + Player::kPitchHeld).value_or(1) == 1) return;
  // Turning stays possible, so only the vertical movement goes.
  if (!CommandsAllowed(player, kPitchCommands)) return DropPitch();

  g_cameraExact = pitch.has_value();
  const f32 down = TakePitch();
  const f32 up = RuntimeConfigFile::Get().mouse_look_invert_y.Value() ? down : -down;
  // With 0.1 degrees per unit, 50 units upwards add 5 degrees, or 0.087 radians. At a limit the
  // excess is lost, so moving back takes effect at once.
  g_pitch = std::clamp(g_pitch + SensitivityDegPerPixel() * up * kRadiansPerDegree, kLowestPitch,
                       kHighestPitch);
  g_look.pitch = g_pitch;
  if (pitch) Memory::WriteFloat32(player + Player::kPitch, g_pitch);
}

// The pitch is at its target at once.
void FinishEasing(u32 player, u32 scene) {
  if (!GateOpen(player, scene)) return;
  // Read and written as a whole word, so the bits of the single are copied unchanged. Both targets
  // are checked before the first write, so that a missing one leaves the other as it was.
  const auto pitch = TryRead<u32>(player + Player::kPitch);
  if (!pitch || !Memory::Contains(player + Player::kEasedPitch, 4) ||
      !Memory::Contains(player + Player::kEaseSpeed, 4)) {
    return;
  }
  Memory::Write32(player + Player::kEasedPitch, *pitch);
  Memory::Write32(player + Player::kEaseSpeed, 0);
}

// Raises the camera's pitch speed so far that it no longer holds the view back. The old speed is
// kept as raw bits, to be put back exactly. On false, saved has not been set, so
// KelvaneMouseLookCameraEnd may follow only a true.
bool LiftCameraLimit(u32& saved) {
  if (!g_cameraExact || !Enabled()) return false;
  const auto tuning = Tuning();
  if (!tuning) return false;
  const auto speed = TryRead<u32>(*tuning + kCameraPitchSpeed);
  if (!speed) return false;
  Memory::WriteFloat32(*tuning + kCameraPitchSpeed, kNoCameraLimit);
  saved = *speed;
  static TraceBudget trace(4);
  if (trace.Take()) {
    std::cerr << "[runtime] [kelvane-mouse-look] camera pitch speed " << std::bit_cast<f32>(*speed)
              << " deg/s lifted for this frame" << std::endl;
  }
  return true;
}

// Mapped memory may still refuse a write, as guarded code does.
template <typename Action>
void GiveUpQuietly(Action action) noexcept {
  try {
    action();
  } catch (...) {
  }
}

}  // namespace
}  // namespace KelvaneMouseLook

using namespace KelvaneMouseLook;

void KelvaneMouseLookAfterTurn(CpuContext* context, u32 player, u32 frameTime, u32 scene) noexcept {
  GiveUpQuietly([&] { Turn(*context, player, frameTime, scene); });
}
void KelvaneMouseLookAfterPitch(CpuContext*, u32 player, u32, u32 scene) noexcept {
  GiveUpQuietly([&] { Pitch(player, scene); });
}
void KelvaneMouseLookAfterFreeLookEase(CpuContext*, u32 player, u32 scene, u32) noexcept {
  GiveUpQuietly([&] { FinishEasing(player, scene); });
}

bool KelvaneMouseLookCameraBegin(CpuContext*, u32, u32, u32* saved) noexcept {
  bool lifted = false;
  GiveUpQuietly([&] { lifted = LiftCameraLimit(*saved); });
  return lifted;
}
void KelvaneMouseLookCameraEnd(u32 saved) noexcept {
  GiveUpQuietly([&] {
    // Looked up again, since the object may have gone since the speed was lifted; then there is
    // nothing to put back.
    const auto tuning = Tuning();
    if (tuning && Memory::Contains(*tuning + kCameraPitchSpeed, 4)) {
      Memory::Write32(*tuning + kCameraPitchSpeed, saved);
    }
  });
}
