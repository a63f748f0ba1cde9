/*
 * Writes sampled lines to stderr about the front end's update, its gate and three query calls,
 * reading guest registers and memory without changing them. BeforeCall reports on entry, while r3
 * still holds the object, and AfterCall on return, when r3 holds the answer. IsQuery has to be
 * asked before the call it concerns, and QueryAnswered used only after it said yes, since that one
 * tests nothing itself. Each of the three kinds has its own counter, which advances only while the
 * environment variable is set.
 */
#include "calls/front_end_trace.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <iostream>

#include "guest_memory.h"

namespace {

// The module's functions and calls that are of interest, by nominal address.
constexpr u32 kUpdate = 0x806AB8BC;  // r3 = the front end, f1 = seconds since the last call
constexpr u32 kGate = 0x806AB6A0;    // answers whether a movie may start
constexpr u32 kQuerySites[] = {0x806AB6D8, 0x806AB6F8, 0x806AB718};

// Offsets in the game's objects.
constexpr u32 kState = 360;
constexpr u32 kFlags = 608;
constexpr u32 kRowCount = 612;
constexpr u32 kRows = 616;
constexpr u32 kRowSize = 28;
constexpr u32 kActorMovie = 400;
constexpr u32 kMovieFrames = 68;
constexpr u32 kMovieLoading = 192;

bool Enabled() {
  // Looked up once, so a later change of the environment has no effect. Any value counts, an empty
  // one too.
  static const bool enabled = std::getenv("OXBARROW_TRACE_KELVANE_MOVIE_CONTROL") != nullptr;
  return enabled;
}

// The first eight calls, then every 120th for a while.
bool IsTraced(u32 call) { return call < 8 || (call % 120 == 0 && call < 4800); }

void Write(const std::string& line) { std::cerr << "[runtime] " << line << std::endl; }

void TraceMovie(u32 call, u32 row, u32 slot, u32 actor) {
  const u32 movie = Memory::Read32(actor + kActorMovie);
  const u32 loading = movie != 0 ? Memory::Read32(movie + kMovieLoading) : 0;
  const u32 frames = movie != 0 ? Memory::Read32(movie + kMovieFrames) : 0;
  Write(
      fmt::format("[kelvane-front-movie] call={} row={} slot={} actor=0x{:x} movie=0x{:x} "
                  "loading={} frames={}",
                  call, row, slot, actor, movie, loading, frames));
}

void KelvaneTraceFrontEnd(const CpuContext& context) {
  constexpr u32 kMostRows = 64;  // more means that this is not the object we think
  static constinit u32 calls = 0;
  const u32 call = calls++;
  if (!IsTraced(call)) return;
  const u32 object = context.gpr[3];
  const u32 rows = Memory::Read32(object + kRowCount);
  Write(
      fmt::format("[kelvane-front-state] call={} object=0x{:x} flags=0x{:x} state={} movies={} "
                  "dt={:g}",
                  call, object, Memory::Read8(object + kFlags), Memory::Read32(object + kState),
                  rows, FprDouble(context, 1)));
  // The state line is written before this test, so a senseless count still shows in the output,
  // but no row is read for it.
  if (rows > kMostRows) return;
  for (u32 row = 0; row < rows; ++row) {
    for (u32 slot = 0; slot < 3; ++slot) {
      // Row 2, slot 1 lies at 616 + 2 * 28 + 1 * 4 = 676. Only the first 12 of a row's 28 bytes
      // are read.
      const u32 actor = Memory::Read32(object + kRows + row * kRowSize + slot * 4);
      if (actor != 0) TraceMovie(call, row, slot, actor);
    }
  }
}

}  // namespace

void FrontEndTrace::BeforeCall(u32 nominal, const CpuContext& context) {
  if (nominal == kUpdate && Enabled()) KelvaneTraceFrontEnd(context);
}

void FrontEndTrace::AfterCall(u32 nominal, const CpuContext& context) {
  static constinit u32 calls = 0;
  if (nominal != kGate || !Enabled()) return;
  const u32 call = calls++;
  if (!IsTraced(call)) return;
  Write(fmt::format("[kelvane-front-gate] call={} result={}", call, context.gpr[3]));
}

bool FrontEndTrace::IsQuery(u32 site) {
  static constinit u32 calls = 0;
  if (std::ranges::find(kQuerySites, site) == std::end(kQuerySites) || !Enabled()) return false;
  // Counted from 1, unlike the other counters here: lines come for calls 1 to 12, then for 120,
  // 240 and so on up to 6000.
  ++calls;
  return calls <= 12 || (calls % 120 == 0 && calls <= 6000);
}

void FrontEndTrace::QueryAnswered(u32 site, u32 target, u32 actor, const CpuContext& context) {
  Write(fmt::format(
      "[kelvane-front-query] source=0x{:x} target=0x{:x} actor=0x{:x} result=0x{:x} "
      "r29=0x{:x} r30=0x{:x} r31=0x{:x}",
      site, target, actor, context.gpr[3], context.gpr[29], context.gpr[30], context.gpr[31]));
}
