#include "other_code.h"

#include <cstring>

#include "platform/big_endian.h"
#include "program.h"

namespace {

struct Range {
  u32 start, end;
};
constexpr Range kMemory{0x80004000, 0x81800000};
constexpr Range kData[] = {
    {0x80270000, 0x80389000},                // the executable's
    {0x8088F000, 0x809C5000},                // its first module's
    {kGameData, kGameData + kGameDataSize},  // our own
};

// stwu, mflr, stw, lwz, bl: as numbers and as pointers they lead astray, but not to a fault.
constexpr u32 kInstructions[] = {0x9421FFE0, 0x7C0802A6, 0x90010024, 0x80630018, 0x90AD9A30};

}  // namespace

void LoadOtherCode() {
  u8* const memory = Memory::GetPointer(kMemory.start, kMemory.end - kMemory.start);
  for (u32 at = 0; at < kMemory.end - kMemory.start; at += 4) {
    StoreBigEndian<u32>(memory + at, kInstructions[at / 4 % std::size(kInstructions)]);
  }
  for (const auto& [start, end] : kData)
    std::memset(Memory::GetPointer(start, end - start), 0, end - start);
}
