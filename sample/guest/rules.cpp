// The rules: how the orb rolls, what the fireflies do, when a round begins and ends.
#include <algorithm>

#include "controls.h"
#include "game_state.h"
#include "instrument_table.h"
#include "result_block.h"
#include "sample_calls.h"
#include "scene.h"
#include "walk.h"

// Blends the heights of the four points around a place, first along x, then along z. Places beyond
// the field get the height of its edge.
f32 Game::GroundHeight(f32 x, f32 z) {
  using namespace IslandField;
  // At most 31.999, so the whole part is at most 31 and the neighbour at 32 still exists.
  constexpr f32 kLast = kSide - 1.001f;  // the field's last point has no neighbour
  // Points lie 0.875 metres apart: x = 0 is column 16, x = 3.5 column 20.
  const f32 column = std::clamp((x + kReach) / kStep, 0.0f, kLast);
  const f32 row = std::clamp((z + kReach) / kStep, 0.0f, kLast);
  const u32 left = static_cast<u32>(column), top = static_cast<u32>(row);
  const auto height = [&](u32 i, u32 j) {
    // A point takes 6 bytes, three numbers of 16 bits; the height is the second.
    return Fixed(Asset(Assets::kIslandPositions) + (j * kSide + i) * 6 + 2);
  };
  const f32 u = column - static_cast<f32>(left), v = row - static_cast<f32>(top);
  return Blend(Blend(height(left, top), height(left + 1, top), u),
               Blend(height(left, top + 1), height(left + 1, top + 1), u), v);
}

namespace {

using namespace Game;

constexpr f32 kIslandRadius = 10.6f;
constexpr u32 kMostInARow = 5;
constexpr u8 kScale[kMostInARow] = {72, 76, 79, 84, 88};  // a note for each catch in a row
constexpr f32 kInARow = 1;                                // seconds between them
constexpr f32 kLight = 3;                                 // how far the lantern draws fireflies
constexpr f32 kCalled = 7;                                // the same while they are called

f32 Random() {
  // The product wraps at 32 bits. The upper 24 bits fit a float exactly, so the result reaches 0
  // but never 1. The start value is fixed, so the row of numbers depends only on how often it is
  // asked.
  seed = seed * 1664525 + 1013904223;
  return static_cast<f32>(seed >> 8) / 16777216.0f;
}

// Only leaves a request, which the sound picks up at its next frame. It overwrites r3 to r5, so
// callers must have read their own arguments before.
void PlayNote(CpuContext* c, u32 note, u32 volume) {
  r(3) = Instrument::kGameTrack;
  r(4) = note;
  r(5) = volume;
  CALL(80012318);
}

// Each firefly has a pillar of its own, by the same index. Where the ground lies below 0, the
// height counts from 0.
Vec Home(u32 index) {
  const Vec home = Place(kPillars + index);
  return home + Vec{0, std::max(GroundHeight(home.x, home.z), 0.0f) + 0.9f, 0};
}

void Scatter(Vec at, u32 colour, u32 count) {
  for (u32 i = 0; i < count; ++i) {
    const Spark spark = SparkAt(nextSpark);
    // The sparks form a ring: when all are in use, a new one takes the place of the oldest.
    nextSpark = (nextSpark + 1) % kSparks;
    spark.position = at;
    spark.speed = Vec{Random() * 5 - 2.5f, 1 + 3.5f * Random(), Random() * 5 - 2.5f};
    spark.life = 0.5f + 0.4f * Random();
    spark.colour = colour;
  }
}

// Between the view over the garden and the one from within.
void ChangeView(CpuContext* c) {
  walking = walking ^ 1;
  if (walking != 0) {
    Walk::yaw = 0;
    CALL(80012580);
  } else {
    CALL(80012584);
  }
}

// ---- Rounds

void BeginRound() {
  phase = kPlaying;
  // Negative means that the pointer hasn't been seen yet in this round, so its absence can't pause
  // the game.
  away = -1;
  timeLeft = f32{roundTime};
  score = 0;
  newBest = 0;
  combo = 0;
  // Any value above kInARow does: the first catch then begins a new row. In the same way 10
  // seconds since a hit are too many for DrawLights to show its flash.
  sinceCatch = 10;
  sinceHit = 10;
  callTime = 0;
  callsLeft = 1;
  orb = Vec{0, 1.2f, 2};
  orbSpeed = Vec{};
  thorn = Vec{-7, 1, -5};
  // While it rests, the thorn ball neither moves nor hurts.
  thornRest = 3;
}

void EndRound(CpuContext* c) {
  phase = kOver;
  timeLeft = 0;
  // The result is shown from outside, so the next round begins with the view over the garden as
  // well.
  if (walking != 0) ChangeView(c);
  PlayNote(c, 69, 100);
  // A score that only equals the best is no new best, and isn't handed on to 80012630.
  if (score <= best) return;
  best = score;
  newBest = 1;
  sw(Result::kBestScore, best);
  r(3) = best;
  CALL(80012630);
}

void ChangePhase(CpuContext* c, const Controls& controls, f32 step) {
  // Decisions rest on the phase at the start of the step, so one press can't pause and resume, or
  // resume and start, at once.
  const u32 now = phase;
  // Losing the focus looks like a remote that is put down. Whose pointer lies beside the window all
  // the time plays with the keys alone, and may stand still.
  if (controls.pointing) {
    // The count of seconds without the pointer: pointing arms it, a held key sets it back to 0,
    // and past 1.5 the game pauses.
    away = 0;
  } else if (away >= 0) {
    away = controls.held ? 0 : away + step;
  }
  if (now == kPlaying && (controls.pause || away > 1.5f)) phase = kPaused;
  // Not by the pause key: the same press may have opened the program's question whether to quit.
  if (now == kPaused && controls.hop) {
    phase = kPlaying;
    // Disarmed again, or the old count would pause the game in the next step.
    away = -1;
  }
  // Who still hops when the time is up wants to see the result first.
  constexpr f32 kResultShown = 1.5f;
  // After the end timeLeft runs on below zero, so -1.5 means that the result has been up for that
  // long.
  if (controls.hop && (now == kTitle || (now == kOver && timeLeft < -kResultShown))) {
    BeginRound();
    PlayNote(c, 76, 90);
  }
}

// ---- The orb

void RollOrb(const Controls& controls, f32 step) {
  // Works on copies; orb and orbSpeed are written once, at the end.
  Vec at = orb, speed = orbSpeed;
  const f32 rest = std::max<f32>(dashRest - step, 0.0f);
  dashTime = std::max<f32>(dashTime - step, 0.0f);
  dashRest = rest;
  // A dash lasts a quarter of a second, and the next one can begin a second after this one began.
  // The clamp above makes the rest exactly 0, so the comparison holds.
  if (controls.dash && rest == 0) {
    dashTime = 0.25f;
    dashRest = 1;
  }
  const f32 power = dashTime > 0 ? 2 : 1;
  const Vec wish = walking != 0 ? Walk::WalkDirection(controls.right, controls.ahead)
                                : Vec{controls.right, 0, -controls.ahead};
  speed = speed + wish * (24 * power * step);
  // Drag alone would let a full push settle at 24 / 2 = 12 metres a second, so the limit of 8
  // below is what counts. A dash doubles both push and limit.
  speed.x -= speed.x * 2 * step;
  speed.z -= speed.z * 2 * step;
  // Only the level part is limited; hops and falls keep their speed.
  const f32 pace = std::hypot(speed.x, speed.z), fastest = 8 * power;
  if (pace > fastest) speed.x *= fastest / pace, speed.z *= fastest / pace;

  const f32 floor = std::max(GroundHeight(at.x, at.z), -0.1f) + kOrbRadius;
  // Hops need the ground within 5 cm. At 5 metres a second against a pull of 15, one rises about
  // 0.83 metres.
  if (controls.hop && at.y <= floor + 0.05f) speed.y = 5;
  speed.y -= 15 * step;
  at = at + speed * step;
  // The shore sends it back.
  const f32 radius = std::hypot(at.x, at.z);
  if (radius > kIslandRadius) {
    const Vec out{at.x / radius, 0, at.z / radius};
    at = at - out * (radius - kIslandRadius);
    const f32 outwards = Dot(speed, out);
    // Taking away one and a half times the outward speed turns it round at half its size: 4
    // outwards becomes 2 inwards.
    if (outwards > 0) speed = speed - out * (1.5f * outwards);
  }
  // Looked up again, because the orb has moved since the first time.
  const f32 ground = std::max(GroundHeight(at.x, at.z), -0.1f) + kOrbRadius;
  if (at.y < ground) {
    at.y = ground;
    speed.y = std::max(speed.y, 0.0f);
  }
  const Vec way{speed.x * step, 0, speed.z * step};
  const f32 length = Length(way);
  // Turns about the level axis across the way, by the way's length over the radius, as a ball does
  // that rolls without slipping. The new turn goes in front, since its axis is the world's and not
  // the orb's. Without a way there would be no axis.
  if (length > 0.0001f)
    orbTurn = Turned(Unit(Cross({0, 1, 0}, way)), length / kOrbRadius) * Matrix(orbTurn);
  orb = at;
  orbSpeed = speed;
}

void MoveTrail() {
  // From the end to the front, or each entry would receive a value that has just been overwritten.
  for (u32 i = kTrail - 1; i > 0; --i) TrailAt(i) = Vec(TrailAt(i - 1));
  TrailAt(0) = Vec(orb);
}

// ---- The lantern hangs where the pointer's ray meets the air above the ground

void MoveLantern(const Controls& controls, f32 step) {
  const Vec speed = orbSpeed;
  // Without a pointer the lantern floats 4 metres ahead, where the orb is rolling.
  Vec goal = Vec(orb) + Unit({speed.x, 0, speed.z}) * 4;
  if (controls.pointing) {
    // MoveEye runs last in a step, so this is the view of the step before, the one the player
    // aimed in.
    const Matrix view = View(eye, target);
    const Vec ray{controls.pointerX * Scene::kHalfAngle * Scene::Aspect(),
                  -controls.pointerY * Scene::kHalfAngle, -1};
    const auto& m = view.rows;
    // Multiplying by the columns instead of the rows undoes the view's rotation and brings the ray
    // into the world.
    const Vec way{m[0][0] * ray.x + m[1][0] * ray.y + m[2][0] * ray.z,
                  m[0][1] * ray.x + m[1][1] * ray.y + m[2][1] * ray.z,
                  m[0][2] * ray.x + m[1][2] * ray.y + m[2][2] * ray.z};
    const Vec from = eye;
    // Follows the ray down to a height of 0.5: from 4.5 with way.y = -0.5 that takes 8 lengths.
    // Flat rays stop at 40, and those that don't fall keep the goal ahead of the orb.
    if (way.y < -0.01f) goal = from + way * std::min((from.y - 0.5f) / -way.y, 40.0f);
  }
  const f32 radius = std::hypot(goal.x, goal.z);
  if (radius > 13) goal.x *= 13 / radius, goal.z *= 13 / radius;
  goal.y = std::max(GroundHeight(goal.x, goal.z), 0.0f) + 0.8f;
  // The exponential makes the pace independent of the step's length: two half steps go as far as a
  // whole one.
  lantern = Blend(Vec(lantern), goal, 1 - std::exp(-14 * step));
}

// ---- Fireflies

void Catch(CpuContext* c, const Firefly& firefly) {
  // Five quick catches bring 10, 20, 30, 40 and 50 points; further ones stay at 50. The row is at
  // least 1, as the look-up in kScale needs.
  combo = sinceCatch < kInARow ? std::min<u32>(combo + 1, kMostInARow) : 1;
  score += 10 * combo;
  sw(Result::kScore, score);
  sinceCatch = 0;
  PlayNote(c, kScale[combo - 1], 110);
  Scatter(firefly.position, 0xFFD870FF, 10);
  // Out of sight for 5 seconds, then a second of fading in.
  firefly.hidden = 6;
}

void MoveFireflies(CpuContext* c, f32 step) {
  const Vec light = lantern, ball = orb;
  for (u32 i = 0; i < kFireflies; ++i) {
    const Firefly firefly = FireflyAt(i);
    if (firefly.hidden > 0) {
      firefly.hidden += -step;
      // Moved home only while nobody sees it. In the last second it waits there, and can't be
      // caught before it is fully back.
      if (firefly.hidden > 1) firefly.position = Home(i);
      continue;
    }
    Vec at = firefly.position;
    const f32 wander = clock * 0.9f + static_cast<f32>(i) * 2.4f;
    Vec wish = Unit(Home(i) +
                    Vec{2.2f * std::sin(wander), 0.4f * std::sin(wander * 1.7f),
                        2.2f * std::cos(wander * 0.8f)} -
                    at);
    // They flee from the orb, but nothing keeps them from the light.
    if (phase == kPlaying) {
      const Vec toLight = light - at, toBall = ball - at;
      if (Length(toBall) < 3) wish = Unit({-toBall.x, 0.3f, -toBall.z}) * 5;
      // Comes after the flight and replaces it, so the light wins when both are near.
      if (Length(toLight) < (callTime > 0 ? kCalled : kLight)) wish = Unit(toLight) * 4;
    }
    Vec speed = firefly.speed;
    speed = Blend(speed, wish, 1 - std::exp(-4 * step));
    at = at + speed * step;
    firefly.speed = speed;
    firefly.position = at;
    if (phase == kPlaying && Length(ball - at) < 0.8f + kOrbRadius / 2) Catch(c, firefly);
  }
}

// ---- The thorn ball

void MoveThorn(CpuContext* c, f32 step) {
  thornRest = std::max<f32>(thornRest - step, 0.0f);
  Vec at = thorn;
  Vec way = Vec(orb) - at;
  way.y = 0;
  // Slower than a rolling orb, which reaches 8 metres a second.
  if (thornRest == 0) at = at + Unit(way) * (3 * step);
  at.y = std::max(GroundHeight(at.x, at.z), 0.0f) + kThornRadius;
  thorn = at;
  // The distance includes height, so a hop can carry the orb over it.
  if (Length(Vec(orb) - at) > kOrbRadius + kThornRadius || thornRest > 0) return;
  timeLeft += -3;
  sinceHit = 0;
  thornRest = 2;
  // Without this a catch soon after the hit would carry the row on.
  combo = 0;
  // The way leads from the thorn ball to the orb, so this throws the orb back and up.
  orbSpeed = Unit(way) * 7 + Vec{0, 3, 0};
  Scatter(orb, 0xFF5040FF, 14);
  PlayNote(c, 45, 120);
}

void MoveSparks(f32 step) {
  for (u32 i = 0; i < kSparks; ++i) {
    const Spark spark = SparkAt(i);
    if (spark.life <= 0) continue;
    spark.life += -step;
    const Vec speed = Vec(spark.speed) - Vec{0, 9 * step, 0};
    spark.speed = speed;
    spark.position = Vec(spark.position) + speed * step;
  }
}

// It gets dark over the round.
void MoveSun(f32 step) {
  // Grows from 0 to 1 over the round. The clamp holds it at 1 while timeLeft runs below zero.
  const f32 passed = 1 - std::max<f32>(timeLeft, 0.0f) / roundTime;
  const f32 goal = phase == kTitle ? 0 : passed;
  night = Blend(night, goal, 1 - std::exp(-2 * step));
}

void MoveEye(f32 step) {
  if (walking != 0) {
    // From within, the eye is fixed to the orb without smoothing. After leaving, it glides out
    // from here.
    eye = Vec(orb) + Vec{0, 1.1f, 0};
    target = Vec(eye) + Walk::LookDirection();
    return;
  }
  // Pillars that come between give way.
  Vec place = Vec(orb) * 0.85f + Vec{0, 4.3f, 9.4f}, looks = Vec(orb) * 0.85f + Vec{0, 0.9f, -3.5f};
  if (phase == kTitle) {
    // One turn around the island takes about 90 seconds.
    const f32 angle = clock * 0.07f;
    place = {9.5f * std::sin(angle), 3.4f + 0.5f * std::sin(angle * 1.3f), 9.5f * std::cos(angle)};
    looks = {0, 2.1f, 0};
  }
  const f32 follow = 1 - std::exp(-5 * step);
  eye = Blend(Vec(eye), place, follow);
  target = Blend(Vec(target), looks, follow);
}

}  // namespace

// The state before the first frame. r3 = the best score so far, r4 = 1: the screen is wide
G(80012508) {
  best = r(3);
  wide = r(4);
  phase = kTitle;
  clock = 0;
  seed = 2026;
  gold = 0;
  night = 0;
  away = 0;
  sinceHit = 10;
  sinceCatch = 10;
  orb = Vec{0, 1.2f, 2};
  orbTurn = Matrix{};
  thorn = Vec{-7, 1, -5};
  lantern = Vec{2, 1, 0};
  eye = Vec{0, 3.4f, 9.5f};
  target = Vec{0, 2.1f, 0};
  // The whole trail starts at the orb, so no tail stretches in from elsewhere.
  for (u32 i = 0; i < kTrail; ++i) TrailAt(i) = Vec(orb);
  for (u32 i = 0; i < kFireflies; ++i) FireflyAt(i).position = Home(i);
}

// One step of the game. r3 = its length in retraces, r4 = 1: it plays by itself
G(80012510) {
  const Frame frame(c, 0x20);
  // Kept here because the calls below reuse r3.
  const u32 retraces = r(3);
  const f32 step = static_cast<f32>(retraces) / 60;
  // Has to be set before ChangePhase, which may begin a round and copy it to timeLeft.
  roundTime = r(4) != 0 ? kShortRound : kRound;
  const Controls controls = r(4) != 0 ? PlayByItself() : ReadRemote(c);
  ChangePhase(c, controls, step);
  // Nothing moves during a pause, not even the clock.
  if (phase == kPaused) return;
  if (controls.walk && phase == kPlaying) ChangeView(c);
  if (walking != 0) {
    r(3) = retraces;
    CALL(80012588);
  }

  clock += step;
  sinceCatch += step;
  sinceHit += step;
  callTime = std::max<f32>(callTime - step, 0.0f);
  gold = Blend(gold, phase == kOver && newBest != 0 ? 1.0f : 0.0f, 1 - std::exp(-2 * step));
  if (phase == kOver) timeLeft += -step;
  if (phase == kPlaying) {
    // One call a round: for 2.5 seconds the lantern draws fireflies from 7 metres instead of 3.
    if (controls.call && callsLeft != 0) {
      callsLeft = 0;
      callTime = 2.5f;
      PlayNote(c, 91, 90);
    }
    RollOrb(controls, step);
    MoveThorn(c, step);
    timeLeft += -step;
    // Checked after the thorn ball, so a hit that costs the last 3 seconds ends the round in the
    // same step.
    if (timeLeft <= 0) EndRound(c);
  }
  // The fireflies follow the lantern's new place, so it moves first.
  MoveLantern(controls, step);
  MoveFireflies(c, step);
  MoveTrail();
  MoveSparks(step);
  MoveSun(step);
  MoveEye(step);
}
