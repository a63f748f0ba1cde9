#include "controls.h"

#include <algorithm>

#include "game_state.h"
#include "result_block.h"

namespace {

// The record that the remote's library fills.
constexpr u32 kRecord = 0x80627000;
enum Record : u32 {
  kPressed = kRecord + 0x04,
  kAcceleration = kRecord + 0x0C,
  kPointer = kRecord + 0x20,
  kPointerState = kRecord + 0x5E,  // 2: it points at the screen
  kStick = kRecord + 0x60,
};
enum Button : u32 { kA = 0x0800, kB = 0x0400, kPlus = 0x0010 };

constexpr f32 kShaken = 1.9f;  // times the earth's pull

}  // namespace

Controls ReadRemote(CpuContext* c) {
  r(3) = 0;
  r(4) = kRecord;
  r(5) = 1;
  CALL(804D9138);
  const bool isNew = r(3) != 0;
  if (isNew) sw(Result::kRemoteSamples, lw(Result::kRemoteSamples) + 1);

  const u32 pressed = isNew ? lw(kPressed) : 0;
  Controls controls;
  controls.right = GuestReal{kStick};
  controls.ahead = GuestReal{kStick + 4};
  controls.hop = (pressed & kA) != 0;
  controls.dash = (pressed & kB) != 0;
  controls.pause = (pressed & kPlus) != 0;
  controls.call = isNew && Length(Vec(GuestVec{kAcceleration})) > kShaken;
  controls.pointing = lbz(kPointerState) == 2;
  controls.pointerX = GuestReal{kPointer};
  controls.pointerY = GuestReal{kPointer + 4};
  return controls;
}

Controls PlayByItself() {
  Controls controls;
  if (Game::phase != Game::kPlaying) {
    controls.hop = Game::clock > 1;
    return controls;
  }
  const Vec orb = Game::orb;
  Vec goal{0, 0, 0};
  f32 nearest = 1e9f;
  for (u32 i = 0; i < Game::kFireflies; ++i) {
    const Game::Firefly firefly = Game::FireflyAt(i);
    const Vec at = firefly.position;
    const f32 distance = Length(at - orb);
    if (firefly.hidden <= 0 && distance < nearest) nearest = distance, goal = at;
  }
  Vec way = goal - orb;
  way.y = 0;
  // Around the thorn ball.
  const Vec away = orb - Vec(Game::thorn);
  if (Length(away) < 3.5f) way = way + away * (6 / std::max(Dot(away, away), 0.5f));
  way = Unit(way);
  controls.right = way.x;
  controls.ahead = -way.z;
  controls.hop = goal.y - orb.y > 0.8f && nearest < 2;
  controls.dash = nearest > 4;
  controls.call = Game::timeLeft < 20;
  controls.pointing = false;  // the lantern goes ahead of the orb
  return controls;
}
