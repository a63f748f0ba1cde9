// The view in the first person. Without mouse look, pointing away from the middle turns it.
#include "walk.h"

#include <algorithm>
#include <numbers>

#include "input_hooks.h"
#include "remote.h"

namespace {

constexpr GuestReal frameTime{0x80627808};

// ---- The game's objects, laid out as the host knows them

constexpr u32 kPlayer = 0x80628000;
constexpr GuestReal easedPitch{kPlayer + 0x77C};
constexpr GuestReal wantedPitch{kPlayer + 0x780};
constexpr GuestReal easeSpeed{kPlayer + 0x3C1C};
constexpr u32 kSteersView = kPlayer + 0x34EC;
constexpr u32 kViewFlags = kPlayer + 0x3C18;
constexpr u32 kMayNotLook = 0x80;

constexpr u32 kScene = 0x8062C000;
constexpr GuestReal turnSpeed{Walk::kTuning + 0x1D0};  // radians per second at full input
constexpr GuestReal turnFactor{Walk::kTuning + 0xDC};
constexpr GuestReal cameraLimit{Walk::kCameraLimit};

void PlacePointers() {
  for (const auto& [address, value] : {std::pair{kScene + 0x38, 0x8062C100u},
                                       {0x8062C134u, 0x8062C200u},
                                       {0x8062C230u, 0x8062C300u},
                                       {0x8067D784u, 0x8062C800u},
                                       {0x8062C800u, Walk::kTuning},
                                       {0x8067D788u, 0x8062C804u},
                                       {0x8062C804u, 0x8062E000u},
                                       {0x8067DC0Cu, 0x80631000u}}) {
    sw(address, value);
  }
}

// How far the pointer is outside of the quiet middle, -1..1.
f32 Push(const GuestReal& pointer) {
  constexpr f32 kQuiet = 0.3f;
  const f32 value = pointer;
  return lbz(Remote::kPointerState) == 2
             ? (value - std::clamp(value, -kQuiet, kQuiet)) / (1 - kQuiet)
             : 0;
}

// The exit part that three of the functions share.
template <auto kHook>
struct KelvaneMouseLookAfter {
  CpuContext* context;
  u32 r3, r4, r5;
  ~KelvaneMouseLookAfter() { kHook(context, r3, r4, r5); }
};

}  // namespace

// f1 = how player r3 turns, -1..1, left positive. r4 = where the frame's time is, r5 scene
G(8017A4B4) {
  const KelvaneMouseLookAfter<KelvaneMouseLookAfterTurn> guard{c, r(3), r(4), r(5)};
  constexpr f32 kPointerShare = 0.04f;
  SetFprDouble(*c, 1, -kPointerShare * Push(Remote::pointerX));
}

// Moves the wanted pitch of player r3. r4 = where the frame's time is, r5 scene
G(801522E0) {
  const KelvaneMouseLookAfter<KelvaneMouseLookAfterPitch> guard{c, r(3), r(4), r(5)};
  constexpr f32 kSpeed = 1.2f, kLowest = -0.5f, kHighest = 0.65f;
  const f32 step = -Push(Remote::pointerY) * kSpeed * static_cast<f32>(lfs(r(4)));
  wantedPitch = std::clamp(wantedPitch + step, kLowest, kHighest);
}

// Lets the pitch of player r3 follow the wanted one. r4 = scene
G(80151F64) {
  const KelvaneMouseLookAfter<KelvaneMouseLookAfterFreeLookEase> guard{c, r(3), r(4), r(5)};
  easeSpeed = (wantedPitch - easedPitch) * 0.2f;
  easedPitch += easeSpeed;
}

// Moves the camera after its player, no faster than it may.
G(8007F904) {
  struct KelvaneMouseLookCamera {
    u32 saved = 0;
    bool active = false;
    ~KelvaneMouseLookCamera() {
      if (active) KelvaneMouseLookCameraEnd(saved);
    }
  } guard;
  guard.active = KelvaneMouseLookCameraBegin(c, r(3), r(4), &guard.saved);
  const f32 most = cameraLimit * std::numbers::pi_v<f32> / 180 * frameTime;
  Walk::pitch += std::clamp(easedPitch - Walk::pitch, -most, most);
}

G(80012580) {
  PlacePointers();
  // 57 degrees a frame: nobody moves a mouse faster.
  turnSpeed = 60;
  turnFactor = 1;
  cameraLimit = 90;
  stb(kSteersView, 0x20);
  stb(kViewFlags, 0);
  for (const u32 command : {2, 3, 55, 56}) stb(kPlayer + 0x35C8 + command, 1);
  Walk::pitch = 0;
  wantedPitch = 0;
  easedPitch = 0;
}

G(80012584) { stb(kViewFlags, kMayNotLook); }

// r3 = retraces since the last call
G(80012588) {
  const Frame frame(c, 0x10);
  frameTime = static_cast<f32>(r(3)) / 60;
  r(3) = kPlayer;
  r(4) = frameTime.address;
  r(5) = kScene;
  CALL(8017A4B4);
  Walk::yaw += static_cast<f32>(FprDouble(*c, 1)) * turnSpeed * turnFactor * frameTime;
  r(3) = kPlayer;
  r(4) = frameTime.address;
  r(5) = kScene;
  CALL(801522E0);
  r(3) = kPlayer;
  r(4) = kScene;
  CALL(80151F64);
  r(3) = Walk::yaw.address;
  r(4) = kPlayer;
  CALL(8007F904);
}
