/*
 * Keeps a counter for each 64 KiB page of physical guest memory and raises it for reported writes;
 * a reader sums the counters under its range and compares the sum with an earlier one. The
 * renderer does both through two hooks that take host pointers, which the alias table maps back to
 * physical addresses. That table must be filled before the hooks are installed. The counters are
 * relaxed atomics: they show that something changed but put no memory accesses in order.
 */
#include "bridge/guest_write_generations.h"

#include <algorithm>
#include <cstdio>

#include "bridge/copy_destinations.h"
#include "guest_memory.h"
#include "ochre.h"

namespace {

using namespace GxGuestWrite;

struct PhysicalRange {
  u32 first;
  u64 end;
};
constexpr PhysicalRange kMemories[] = {{0x00000000, 0x01800000}, {0x10000000, kPhysicalEnd}};

// Where the renderer sees guest memory.
struct Alias {
  const u8* host;
  u64 size;
  u32 physicalBase;
};
Alias g_aliases[2] = {};

void Bump(u32 physicalAddress, u64 length) {
  for (const PhysicalRange& memory : kMemories) {
    if (length == 0 || physicalAddress < memory.first || physicalAddress >= memory.end) continue;
    const u64 end = std::min(u64{physicalAddress} + length, memory.end);
    // The last page is that of the last byte: two bytes written at 0xFFFF raise pages 0 and 1.
    for (u64 page = physicalAddress >> kPageShift; page <= (end - 1) >> kPageShift; ++page) {
      g_generations[page].fetch_add(1, std::memory_order_relaxed);
    }
  }
}

Alias FindAlias(u32 guestBase, u32 physicalBase, u64 size) {
  const bool present = Memory::Contains(guestBase, size);
  return {present ? Memory::GetPointer(guestBase, size) : nullptr, size, physicalBase};
}

// Calls `use` with the physical address of a host range in guest memory. False: it lies elsewhere.
template <typename Use>
bool WithPhysicalAddress(const void* pointer, u64 length, Use use) {
  const auto address = reinterpret_cast<u64>(pointer);
  for (const Alias& alias : g_aliases) {
    // Below the alias the unsigned subtraction wraps to a huge offset, which the size test then
    // refuses.
    const u64 offset = address - reinterpret_cast<u64>(alias.host);
    if (alias.host == nullptr || offset >= alias.size || length > alias.size - offset) continue;
    use(alias.physicalBase + static_cast<u32>(offset));
    return true;
  }
  return false;
}

u64 GuestWriteGenerationHook(const void* pointer, u64 length) {
  u64 sum = kUnknown;
  WithPhysicalAddress(pointer, length,
                      [&](u32 physical) { sum = SumGenerations(physical, length); });
  return sum;
}

void GuestWriteNotifyHook(void* pointer, u64 length) {
  WithPhysicalAddress(pointer, length, [&](u32 physical) {
    RefreshEfbCopyDestination(physical, static_cast<u32>(length));
    Bump(physical, length);
  });
}

}  // namespace

// Pages between the two memories have counters too, though Bump leaves those alone.
std::array<std::atomic<u32>, (kPhysicalEnd >> kPageShift)> GxGuestWrite::g_generations{};

u64 GxGuestWrite::SumGenerations(u32 physicalAddress, u64 length) {
  if (length == 0 || length > kPhysicalEnd || physicalAddress + length > kPhysicalEnd)
    return kUnknown;
  u64 sum = 0;
  for (u64 page = physicalAddress >> kPageShift;
       page <= (physicalAddress + length - 1) >> kPageShift; ++page) {
    sum += g_generations[page].load(std::memory_order_relaxed);
  }
  return sum;
}

void GxGuestWrite::InstallOchreHooks() {
  g_aliases[0] = FindAlias(0x80000000, 0x00000000, 0x01800000);
  g_aliases[1] = FindAlias(0x90000000, 0x10000000, 0x08000000);
  // Both memories are needed; with one missing no hook is installed.
  if (g_aliases[0].host == nullptr || g_aliases[1].host == nullptr) {
    std::fputs("[gx] guest RAM host aliases unavailable; texture source write tracking disabled\n",
               stderr);
    return;
  }
  ochre_set_guest_write_hooks(GuestWriteGenerationHook, GuestWriteNotifyHook);
}

void GxNotifyGuestRamDmaWrite(u32 guestAddress, u32 length) {
  if (length == 0) return;
  InvalidateEfbCopyDestinationsForRange(guestAddress, length);
  // Cached and uncached addresses must meet in one counter: 0x80010000 and 0xC0010000 both raise
  // page 1.
  Bump(CanonicalizeGxMainRamAddress(guestAddress), length);
}

void GxNotifyDisplayListMemoryWrite(u32 guestAddress, u32 length) {
  Bump(CanonicalizeGxMainRamAddress(guestAddress), length);
}
