// The game's own variables, in guest memory: what the rules change and the scene shows.
//
// Metres and seconds; y points up, the water lies at y = 0, the player looks towards -z.
#pragma once

#include "disc_files.h"
#include "guest_assets.h"
#include "guest_variables.h"
#include "island_field.h"

namespace Game {

inline constexpr u32 kState = 0x80640000;

enum Phase : u32 { kTitle, kPlaying, kOver, kPaused };
inline constexpr GuestWord phase{kState + 0x00};
inline constexpr GuestReal clock{kState +
                                 0x04};  // since the start, for everything that moves by itself
inline constexpr GuestReal timeLeft{kState + 0x08};  // of the round; below 0: since its end
inline constexpr GuestWord score{kState + 0x0C};
inline constexpr GuestWord best{kState + 0x10};
inline constexpr GuestWord newBest{kState + 0x14};  // 1: this round beat it
inline constexpr GuestWord combo{kState + 0x18};    // catches in a row
inline constexpr GuestReal sinceCatch{kState + 0x1C};
inline constexpr GuestReal sinceHit{kState + 0x20};  // by the thorn ball
inline constexpr GuestReal callTime{kState + 0x24};  // how long all fireflies still come to the orb
inline constexpr GuestWord callsLeft{kState + 0x28};
inline constexpr GuestWord seed{kState + 0x2C};
inline constexpr GuestReal gold{kState + 0x30};  // 0 blue runes .. 1 golden ones
inline constexpr GuestWord wide{kState + 0x34};  // 1: the console is set to a 16:9 screen

inline constexpr GuestVec orb{kState + 0x40};
inline constexpr GuestVec orbSpeed{kState + 0x4C};
inline constexpr GuestMatrix orbTurn{kState + 0x58};
inline constexpr GuestReal dashTime{kState + 0x88};  // of the dash going on
inline constexpr GuestReal dashRest{kState + 0x8C};  // until the next may begin
inline constexpr GuestVec lantern{kState + 0x90};
inline constexpr GuestVec thorn{kState + 0x9C};
inline constexpr GuestVec eye{kState + 0xA8};
inline constexpr GuestVec target{kState + 0xB4};      // what the eye looks at
inline constexpr GuestReal thornRest{kState + 0xC0};  // it stands still after a hit

// ---- Fireflies

inline constexpr u32 kFireflies = 16;
struct Firefly {
  GuestVec position, speed;
  GuestReal hidden;  // seconds until it is back
};
constexpr Firefly FireflyAt(u32 index) {
  const u32 record = kState + 0x100 + index * 0x20;
  return {{record}, {record + 0x0C}, {record + 0x18}};
}

// ---- The orb's trail: its last places, the newest first

inline constexpr u32 kTrail = 24;
constexpr GuestVec TrailAt(u32 index) { return {kState + 0x300 + index * 0x0C}; }

// ---- Sparks of a catch

inline constexpr u32 kSparks = 40;
struct Spark {
  GuestVec position, speed;
  GuestReal life;  // seconds left
  GuestWord colour;
};
constexpr Spark SparkAt(u32 index) {
  const u32 record = kState + 0x500 + index * 0x20;
  return {{record}, {record + 0x0C}, {record + 0x18}, {record + 0x1C}};
}
inline constexpr GuestWord nextSpark{kState + 0xC4};

inline constexpr GuestWord walking{kState + 0xC8};    // 1: seen through the orb's eyes
inline constexpr GuestReal roundTime{kState + 0xCC};  // what a round begins with
inline constexpr GuestReal night{kState + 0xD0};      // 0 dusk .. 1 night
inline constexpr GuestReal away{kState +
                                0xD4};  // since when nobody holds the remote; -1: it never pointed

// ---- Art and level

// The disc's copy once it is loaded, the executable's before.
inline u32 Asset(u32 offset) {
  return (lw(Disc::kAssetsLoaded) != 0 ? Disc::kAssets : Assets::kEmbedded) + offset;
}

inline f32 Fixed(u32 address) {
  return static_cast<f32>(static_cast<s16>(lhz(address))) / IslandField::kUnit;
}

// Pillars are places 0 to 7, the fireflies' homes the next ones. On the ground, y = 0.
inline constexpr u32 kPillars = 8;
inline Vec Place(u32 index) {
  const u32 record = Asset(Assets::kPlaces) + index * 4;
  return {Fixed(record), 0, Fixed(record + 2)};
}

// How high the island is at a place; below 0 lies water.
f32 GroundHeight(f32 x, f32 z);

inline constexpr f32 kOrbRadius = 0.5f;
inline constexpr f32 kThornRadius = 0.6f;
inline constexpr f32 kRound = 60;
// When the game plays by itself, its watcher sees a round end, too.
inline constexpr f32 kShortRound = 8;

}  // namespace Game
