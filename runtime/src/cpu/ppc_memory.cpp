// Memory instructions that a single load or store doesn't cover.
#include <cstring>
#include <stdexcept>

#include "memory_inline.h"
#include "ppc_helpers.h"

namespace {

// Guest CPU thread only; shared by all guest threads.
struct Reservation {
  u32 address;
  bool held;
};
Reservation g_reservation{};

// Fills registers from the top byte down, four bytes each, and wraps from register 31 to 0. With
// rd = 30 and 9 bytes, registers 30 and 31 are filled and register 0 gets one byte in its top
// quarter.
void LoadString(CpuContext& context, u32 rd, u32 ea, u32 byteCount) {
  for (u32 i = 0; i < byteCount; ++i) {
    u32& target = context.gpr[(rd + i / 4) & 31];
    // Clearing at a register's first byte leaves zeros behind the last byte when the count isn't a
    // multiple of four.
    if (i % 4 == 0) target = 0;
    target |= u32{MemoryInline::Read<u8>(ea + i)} << (24 - 8 * (i % 4));
  }
}

void StoreString(const CpuContext& context, u32 rs, u32 ea, u32 byteCount) {
  for (u32 i = 0; i < byteCount; ++i) {
    const u32 source = context.gpr[(rs + i / 4) & 31];
    MemoryInline::Write<u8>(ea + i, static_cast<u8>(source >> (24 - 8 * (i % 4))));
  }
}

// Gives 0 to 127. Here 0 means that nothing is transferred, whereas the immediate forms take a
// count of 0 as 32.
u32 XerByteCount(const CpuContext& context) { return context.xer & 0x7F; }

}  // namespace

void PPC_Lswi(u32 rd, u32 ea, u32 byteCount) {
  if (CpuContext* context = g_currentCpuContext) {
    LoadString(*context, rd, ea, byteCount == 0 ? 32 : byteCount);
  }
}

void PPC_Lswx(u32 rd, u32 ea) {
  if (CpuContext* context = g_currentCpuContext) {
    LoadString(*context, rd, ea, XerByteCount(*context));
  }
}

void PPC_Stswi(u32 rs, u32 ea, u32 byteCount) {
  if (const CpuContext* context = g_currentCpuContext) {
    StoreString(*context, rs, ea, byteCount == 0 ? 32 : byteCount);
  }
}

void PPC_Stswx(u32 rs, u32 ea) {
  if (const CpuContext* context = g_currentCpuContext) {
    StoreString(*context, rs, ea, XerByteCount(*context));
  }
}

u32 PPC_Lwarx(u32 ea) {
  g_reservation = {ea, true};
  return MemoryInline::Read<u32>(ea);
}

// Stores only if the last PPC_Lwarx was for exactly this address and no PPC_Stwcx has come since.
// The reservation ends either way, so a retry must load again first.
u32 PPC_Stwcx(u32 ea, u32 value) {
  const bool success = g_reservation.held && g_reservation.address == ea;
  g_reservation.held = false;
  if (success) MemoryInline::Write<u32>(ea, value);
  if (CpuContext* context = g_currentCpuContext) {
    // Field 0 is replaced whole: equal reports success, its lowest bit copies the summary overflow
    // from the top of XER, and less and greater end up clear.
    context->cr = PpcWithCrField(context->cr, 0, (success ? kCrEqual : 0) | (context->xer >> 31));
  }
  return success ? 1 : 0;
}

u32 PPC_LoadWordByteReverse(u32 ea) { return __builtin_bswap32(MemoryInline::Read<u32>(ea)); }

u32 PPC_LoadHalfwordByteReverse(u32 ea) { return __builtin_bswap16(MemoryInline::Read<u16>(ea)); }

void PPC_StoreWordByteReverse(u32 ea, u32 value) {
  MemoryInline::Write<u32>(ea, __builtin_bswap32(value));
}

void PPC_StoreHalfwordByteReverse(u32 ea, u32 value) {
  // The cast drops the upper half before the swap: 0x12345678 stores 0x7856.
  MemoryInline::Write<u16>(ea, __builtin_bswap16(static_cast<u16>(value)));
}

void PPC_Stfiwx(u32 ea, f64 value) {
  // Takes the low word of the double's bit pattern; no number is converted.
  MemoryInline::Write<u32>(ea, static_cast<u32>(std::bit_cast<u64>(value)));
}

// Clears 32 bytes from ea as given, without rounding it down to a line boundary. The result is 0
// on both paths.
u32 memset_zero_32(u32 ea) {
  constexpr u32 kLineSize = 32;
  const MemoryInline::PageTableEntry& slice = MemoryInline::g_pageTable[ea >> 20];
  const u32 offset = ea & (MemoryInline::kSliceSize - 1);
  // The bulk path needs the whole line inside the valid part of one slice. With 0x100000 valid
  // bytes, offset 0xFFFE0 just fits, while 0xFFFF0 goes word by word.
  if (slice.host && offset + kLineSize <= slice.validBytes) [[likely]] {
    std::memset(slice.host + offset, 0, kLineSize);
    return 0;
  }
  // Word by word, each with its own checks: the line lies across two regions, or nowhere.
  for (u32 i = 0; i < kLineSize; i += 4) MemoryInline::Write<u32>(ea + i, 0);
  return 0;
}

u32 PPC_Eciwx(u32) { throw std::runtime_error("eciwx attempted external control/MMIO read"); }

void PPC_Ecowx(u32, u32) {
  throw std::runtime_error("ecowx attempted external control/MMIO write");
}
