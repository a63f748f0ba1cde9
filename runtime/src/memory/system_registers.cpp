/*
 * Keeps what a game writes to hardware registers and gives it back on reads, 16 or 32 bits wide.
 * Two tables map address ranges to static arrays of atomics; reads and writes first deal with the
 * addresses that behave specially, then look the rest up in the table of their width. An address
 * that neither step knows yields nothing or false. The protected regions are the one storage
 * reached in both widths. The reset walks the same tables and zeroes the blocks marked for it.
 */
#include "memory/system_registers.h"

#include <array>
#include <atomic>

namespace {

// Relaxed order keeps each register whole, but promises nothing about the order in which another
// thread sees changes to two of them.
constexpr auto kRelaxed = std::memory_order_relaxed;

template <u64 Count>
using Words16 = std::array<std::atomic<u16>, Count>;
template <u64 Count>
using Words32 = std::array<std::atomic<u32>, Count>;

constinit Words16<128> g_pixelEngine{};
// Halfword 1 (0xCC002002) starts as 1, so its bit already passes the test in
// KelvaneVideoShowsPicture before the game has written anything.
constinit Words16<64> g_video{0, 1};
constinit Words16<1> g_memoryInterruptMask{};
constinit Words16<1> g_interruptSourceMask{};
constinit Words16<20> g_memoryTimers{};

constinit Words32<1> g_piInterruptMask{};
constinit Words32<1> g_piStatus{};
constinit Words32<4> g_protectedRegions{};
constinit Words32<1> g_systemInterruptEnable{};
constinit Words32<1> g_gpioOutput{};
constinit Words32<1> g_gpioDirection{};
constinit Words32<2> g_serialControl{};  // sampling, transfer
constinit Words32<14> g_externalInterface{};
constinit Words32<1> g_wirelessPower180{};
constinit Words32<2> g_wirelessPower1CC{};

// Registers that return what was stored.
template <typename T>
struct StoredBlock {
  u32 first;
  std::atomic<T>* values;
  u32 count;
  bool clearedAtPowerOn;
};

template <typename T, u64 Count>
constexpr StoredBlock<T> Block(u32 first, std::array<std::atomic<T>, Count>& values, bool cleared) {
  return {first, values.data(), Count, cleared};
}

constexpr bool kCleared = true;
constexpr bool kKept = false;

// FindStored takes the first block that holds an address, so ranges within a table must not
// overlap. A block ends with its array: 20 halfwords from 0xCC004032 reach up to 0xCC004058.
const StoredBlock<u16> kBlocks16[] = {
    Block(0xCC001000, g_pixelEngine, kKept),
    Block(0xCC002000, g_video, kKept),
    Block(0xCC004010, g_memoryInterruptMask, kCleared),
    Block(0xCC00401C, g_interruptSourceMask, kCleared),
    Block(0xCC004032, g_memoryTimers, kCleared),
};

const StoredBlock<u32> kBlocks32[] = {
    Block(0xCC003004, g_piInterruptMask, kCleared),
    Block(0xCC003024, g_piStatus, kCleared),
    Block(0xCC004000, g_protectedRegions, kKept),
    Block(0xCD000034, g_systemInterruptEnable, kCleared),
    Block(0xCD0000C0, g_gpioOutput, kKept),
    Block(0xCD0000C4, g_gpioDirection, kKept),
    Block(0xCD006430, g_serialControl, kCleared),
    Block(0xCD006800, g_externalInterface, kCleared),
    Block(0xCD800180, g_wirelessPower180, kCleared),
    Block(0xCD8001CC, g_wirelessPower1CC, kCleared),
};

template <typename T, u64 BlockCount>
std::atomic<T>* FindStored(const StoredBlock<T> (&blocks)[BlockCount], u32 address) {
  for (const StoredBlock<T>& block : blocks) {
    // An address below the block wraps to a huge offset, so the one comparison with the count
    // covers both ends. 0xCC00100A gives offset 10 and halfword 5; an odd address fits no 16-bit
    // block.
    const u32 offset = address - block.first;
    if (offset / sizeof(T) < block.count && offset % sizeof(T) == 0) {
      return &block.values[offset / sizeof(T)];
    }
  }
  return nullptr;
}

template <typename T, typename Change>
void Update(std::atomic<T>& word, Change change) {
  // A failed exchange loads the current value into `old`, and the change is worked out again from
  // it. It may therefore run several times and must have no side effects.
  T old = word.load(kRelaxed);
  while (!word.compare_exchange_weak(old, change(old), kRelaxed)) {
  }
}

// The GPIO words answer at a second place as well.
u32 WithoutGpioMirror(u32 address) {
  // 0xCD8000C0 becomes 0xCD0000C0. Any other address is returned as it came, or the wireless
  // blocks at 0xCD800180 and 0xCD8001CC would no longer be found.
  const u32 first = address & 0xCD7FFFFF;
  return first == 0xCD0000C0 || first == 0xCD0000C4 ? first : address;
}

// Devices with nothing connected: the word reads 0, and a store starts nothing.
bool IsEmptySerialWord(u32 address) {
  // The mask ignores bits 2 and 3, so the second test matches the four words from 0xCD006480 to
  // 0xCD00648C.
  return address == 0xCD006438 || (address & ~0xCu) == 0xCD006480;
}

bool ReadsZero(u32 address) {
  switch (address) {
    case 0xCD006024:  // a disc word that the game polls
    // These three lie inside the external interface block, so a write is still stored there; the
    // zero hides it from reads.
    case 0xCD00680C:  // transfers on the three external channels, always finished
    case 0xCD006820:
    case 0xCD006834: return true;
    default: return IsEmptySerialWord(address);
  }
}

// Matches the even addresses from 0xCC004000 to 0xCC00400E, the halves of four 32-bit words.
bool IsProtectedRegionHalf(u32 address) { return (address & ~0xEu) == 0xCC004000; }

}  // namespace

std::optional<u16> ReadKelvaneSystem16(u32 address) {
  // Both lie in the video block, so this must come before the lookup, which would return what was
  // stored.
  if (address == 0xCC00206C || address == 0xCC00206E) return 0;
  if (IsProtectedRegionHalf(address)) {
    // Big-endian halves: the lower address holds the upper 16 bits. 0xCC004006 is the low half of
    // word 1.
    const u32 word = g_protectedRegions[(address & 0xC) / 4].load(kRelaxed);
    return static_cast<u16>((address & 2) != 0 ? word : word >> 16);
  }
  const std::atomic<u16>* stored = FindStored(kBlocks16, address);
  if (!stored) return std::nullopt;
  return stored->load(kRelaxed);
}

bool WriteKelvaneSystem16(u32 address, u16 value) {
  if (address == 0xCC004020) return true;
  if (IsProtectedRegionHalf(address)) {
    const u32 shift = (address & 2) != 0 ? 0 : 16;
    // Replaces one half and keeps the other, even if the word changes between the load and the
    // store.
    Update(g_protectedRegions[(address & 0xC) / 4],
           [&](u32 old) { return (old & ~(0xFFFFu << shift)) | u32{value} << shift; });
    return true;
  }
  std::atomic<u16>* stored = FindStored(kBlocks16, address);
  if (!stored) return false;
  if (address == 0xCC00100A) {  // two enable bits, two interrupt bits that a 1 clears
    // With old 0xF and value 0x5, bit 2 is cleared, bit 3 stays and the enable bits become 1,
    // which gives 0x9. Bits above the lowest four are dropped.
    Update(*stored, [&](u16 old) { return static_cast<u16>((old & ~value & 0xC) | (value & 3)); });
  } else {
    stored->store(value, kRelaxed);
  }
  return true;
}

std::optional<u32> ReadKelvaneSystem32(u32 address) {
  if (ReadsZero(address)) return 0;
  if (address == 0xCD8000C8) {
    // A pin whose direction bit is 0 reads as 0, whatever the output word holds for it.
    return g_gpioOutput[0].load(kRelaxed) & g_gpioDirection[0].load(kRelaxed);
  }
  const std::atomic<u32>* stored = FindStored(kBlocks32, WithoutGpioMirror(address));
  if (!stored) return std::nullopt;
  return stored->load(kRelaxed);
}

bool WriteKelvaneSystem32(u32 address, u32 value) {
  if (IsEmptySerialWord(address)) return true;
  // Folded before the lookup and the switch, so that a write through the mirror gets the same pin
  // mask.
  address = WithoutGpioMirror(address);
  std::atomic<u32>* stored = FindStored(kBlocks32, address);
  if (!stored) return false;
  switch (address) {
    case 0xCC003004:  // the high half names bits to set, the low half bits to clear
      // With old 0x11 and value 0x00020001, bit 1 is set and bit 0 cleared, which gives 0x12. A
      // bit named in both halves ends up clear, as clearing comes last.
      Update(*stored, [&](u32 old) { return (old | value >> 16) & (~value | 0xFFFF0000); });
      break;
    case 0xCD0000C0:  // the other pins are the I/O processor's
      // The two masks are complements within the low half: pins in 0xC3A0 come from the value, all
      // other bits from the old word.
      Update(*stored, [&](u32 old) { return (old & 0xFFFF3C5F) | (value & 0xC3A0); });
      break;
    case 0xCD006434:  // the top bit starts a transfer, which is over at once
      // Stored without the top bit, so a game that polls it sees the transfer finished.
      stored->store(value & 0x7FFFFFFF, kRelaxed);
      break;
    default: stored->store(value, kRelaxed); break;
  }
  return true;
}

void ResetKelvaneSystemRegisters() {
  // Generic, because the two tables hold blocks of different types.
  const auto clear = [](const auto& blocks) {
    for (const auto& block : blocks) {
      if (!block.clearedAtPowerOn) continue;
      for (u32 i = 0; i < block.count; ++i) block.values[i].store(0, kRelaxed);
    }
  };
  clear(kBlocks16);
  clear(kBlocks32);
}

bool KelvaneVideoShowsPicture() {
  // Bits 4 to 13 of halfword 0 hold the line count: 0x0F00 passes, 0x000F doesn't.
  return (g_video[1].load(kRelaxed) & 1) != 0 && (g_video[0].load(kRelaxed) & 0x3FF0) != 0;
}
