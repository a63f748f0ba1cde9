/*
 * Fills one Controls for a frame, from the remote's record or from the state of the game.
 * ReadRemote calls 80012514 before it reads anything and sets each field. PlayByItself only reads
 * the game and leaves what it doesn't set at the defaults.
 */
#include "controls.h"

#include <algorithm>

#include "game_state.h"
#include "remote.h"

namespace {

// In the remote's record, besides what everybody reads.
constexpr u32 kAcceleration = Remote::kRecord + 0x0C;
constexpr u32 kStick = Remote::kRecord + 0x60;
enum Button : u32 { kA = 0x0800, kB = 0x0400, kPlus = 0x0010, kOne = 0x0200 };

constexpr f32 kShaken = 1.9f;  // times the earth's pull

}  // namespace

Controls ReadRemote(CpuContext* c) {
  CALL(80012514);
  const u32 pressed = Remote::pressed;
  Controls controls;
  controls.right = GuestReal{kStick};
  controls.ahead = GuestReal{kStick + 4};
  controls.hop = (pressed & kA) != 0;
  controls.dash = (pressed & kB) != 0;
  controls.pause = (pressed & kPlus) != 0;
  controls.walk = (pressed & kOne) != 0;
  controls.call = Length(Vec(GuestVec{kAcceleration})) > kShaken;
  controls.pointing = lbz(Remote::kPointerState) == 2;
  controls.pointerX = Remote::pointerX;
  controls.pointerY = Remote::pointerY;
  // The stick counts as soon as it isn't exactly zero; a shake alone doesn't.
  controls.held =
      controls.pointing || Remote::held != 0 || controls.right != 0 || controls.ahead != 0;
  return controls;
}

Controls PlayByItself() {
  Controls controls;
  if (Game::phase != Game::kPlaying) {
    controls.hop = Game::phase == Game::kOver ? Game::timeLeft < -3 : Game::clock > 1;
    return controls;
  }
  const Vec orb = Game::orb;
  // While all fireflies are hidden, the goal stays the origin and nearest stays 1e9, so the orb
  // dashes there without hopping.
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
  // The push is 6 / distance long, 2 at distance 3 and 6 at distance 1, so it grows close to the
  // ball; the 0.5 keeps the division finite at distance 0.
  if (Length(away) < 3.5f) way = way + away * (6 / std::max(Dot(away, away), 0.5f));
  way = Unit(way);
  controls.right = way.x;
  controls.ahead = -way.z;
  controls.hop = goal.y - orb.y > 0.8f && nearest < 2;
  controls.dash = nearest > 4;
  controls.call = Game::timeLeft < Game::roundTime / 3;
  controls.pointing = false;  // the lantern goes ahead of the orb
  return controls;
}
