#include "audio/parameter_block.h"

#include <span>

#include "audio/mix_memory.h"
#include "platform/big_endian.h"

namespace AxDspHle {

namespace {

// Words that follow each other in guest memory and in our record.
struct Run {
  u32 guestWord, word, count;
};
constexpr Run kAllRuns[] = {{0, 0, 106}, {106, 112, 43}};
constexpr Run kWithoutUpdatesAndBiquadEndRuns[] = {{0, 0, 53}, {53, 58, 48}, {106, 112, 43}};
constexpr Run kWithoutUpdatesRuns[] = {{0, 0, 53}, {53, 58, 97}};

std::span<const Run> RunsOf(PBLayout layout) {
  switch (layout) {
    case PBLayout::kAll: return kAllRuns;
    case PBLayout::kWithoutUpdatesAndBiquadEnd: return kWithoutUpdatesAndBiquadEndRuns;
    case PBLayout::kWithoutUpdates: break;
  }
  return kWithoutUpdatesRuns;
}

}  // namespace

void ReadParameterBlock(u32 address, PBLayout layout, AXPBWii& block) {
  block = {};
  u16* const words = block.Words();
  for (const Run& run : RunsOf(layout)) {
    const u32 first = address + run.guestWord * 2;
    const u8* host = MixHost(first, run.count * 2);
    for (u32 i = 0; i < run.count; ++i) {
      words[run.word + i] = host ? LoadBigEndian<u16>(host + i * 2) : MixRead16(first + i * 2);
    }
  }
}

void WriteParameterBlock(u32 address, PBLayout layout, const AXPBWii& block) {
  const u16* const words = block.Words();
  for (const Run& run : RunsOf(layout)) {
    const u32 first = address + run.guestWord * 2;
    u8* host = MixHost(first, run.count * 2);
    for (u32 i = 0; i < run.count; ++i) {
      if (host) {
        StoreBigEndian(host + i * 2, words[run.word + i]);
      } else {
        MixWrite16(first + i * 2, words[run.word + i]);
      }
    }
  }
}

}  // namespace AxDspHle
