// Guest memory as host code sees it: the console's address layout and checked, big-endian
// access by guest address.
//
//   0x00000000  24 MiB main memory    again at 0x80000000 (cached) and 0xC0000000 (uncached)
//   0x10000000 128 MiB second memory  again at 0x90000000 and 0xD0000000
//   0x81800000   2 MiB extra memory   0xE0000000  locked cache
//   0xCC000000  32 MiB hardware registers: accessors route there, pointers don't exist
//
// An access that nothing backs throws AccessViolation; there is no made-up value. Any thread
// may read and write; a record shared with the guest is read field by field, never by a cast.
#pragma once

#include <stdexcept>
#include <string>
#include <vector>

#include "memory_inline.h"
#include "platform/types.h"

namespace Memory {

class AccessViolation : public std::runtime_error {
 public:
  AccessViolation(u32 address, u64 length, std::string reason);

  u32 address;
  u64 length;
  std::string reason;
};

struct RegionConfig {
  std::string name;
  u64 base;
  u64 size;
};

struct Config {
  std::vector<RegionConfig> regions;

  static Config WiiDefaults();
};

// ---- Layout. Main thread, before and after the guest runs.

// Lays guest memory out, all zero. The layout is mapped once per process: a second call with the
// same one clears memory, with another one throws std::runtime_error.
void Init(const Config& config);
void Init(u64 size);  // one region of this size at 0x80000000
void Reset();         // the console resets and the process is about to end: all lookups fail now
std::vector<RegionConfig> DescribeRegions();
// The guard of guest code changed: direct writes must learn of it.
void RefreshWritableFastPathsForExecutableRanges();

// ---- Pointers.

bool Contains(u32 address, u64 length);
// The whole range is contiguous in host memory. A failure writes a long report to standard
// error before it throws: test with Contains where bad addresses are normal.
u8* GetPointer(u32 address, u64 length);
u8* GetPointer(u32 address);

// ---- Values. Hardware registers and guest code are handled as the guest's own access would be.

inline u8 Read8(u32 address) { return MemoryInline::Read<u8>(address); }
inline u16 Read16(u32 address) { return MemoryInline::Read<u16>(address); }
inline u32 Read32(u32 address) { return MemoryInline::Read<u32>(address); }
inline u64 Read64(u32 address) { return MemoryInline::Read<u64>(address); }
inline void Write8(u32 address, u8 value) { MemoryInline::Write<u8>(address, value); }
inline void Write16(u32 address, u16 value) { MemoryInline::Write<u16>(address, value); }
inline void Write32(u32 address, u32 value) { MemoryInline::Write<u32>(address, value); }
inline void Write64(u32 address, u64 value) { MemoryInline::Write<u64>(address, value); }
// Stores a single as the guest does, without rounding.
void WriteFloat32(u32 address, f64 value);
// False instead of an AccessViolation. Any other exception ends the process.
bool TryWrite32(u32 address, u32 value) noexcept;

// ---- Lazily produced ranges.

// Calls `materialise(user)` before the first read of the range. Returns a token, 0 when the
// range or the function is not valid.
u64 RegisterDeferredRead(u32 address, u64 size, bool (*materialise)(void*), void* user);
void ClearDeferredReads();  // forgets them without producing anything

}  // namespace Memory
