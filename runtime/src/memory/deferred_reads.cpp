/*
 * Keeps the list of guest ranges whose bytes a callback has yet to produce, and closes the direct
 * read tables over them. Registering a range hides its MiBs and protects its pages. The first
 * resolve that overlaps it takes it off the list, opens both again and then runs the callback. One
 * mutex covers the list and the tokens; it is taken before the one in GuestFlat, never the other
 * way round.
 */
#include "memory/deferred_reads.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "guest_memory.h"
#include "memory/flat_address_space.h"

namespace Memory {
namespace {

struct DeferredRead {
  u64 token;
  u32 address;
  u64 size;
  bool (*materialise)(void*);
  void* user;

  // Both ranges exclude their end: a read from 0x1000 to 0x2000 doesn't overlap a request that
  // starts at 0x2000.
  bool Overlaps(u64 start, u64 length) const { return address < start + length && start < End(); }
  u64 End() const { return address + size; }
};

struct DeferredReadState {
  std::mutex mutex;
  std::vector<DeferredRead> waiting;  // under mutex
  u64 nextToken = 1;                  // under mutex
};

DeferredReadState& State() {
  static auto& state = *new DeferredReadState;
  return state;
}

constexpr u64 kSliceSize = MemoryInline::kSliceSize;

void HideSlices(const DeferredRead& read) {
  for (u64 slice = read.address / kSliceSize; slice <= (read.End() - 1) / kSliceSize; ++slice) {
    MemoryInline::g_fullReadablePageBias[slice] = 0;
    MemoryInline::g_deferredReadCoveredPages[slice] = 1;
  }
}

// Takes the overlapping reads out of the list. Their MiBs become directly readable again, unless
// another waiting read lies there. Needs the mutex.
std::vector<DeferredRead> TakeOverlapping(DeferredReadState& state, u64 start, u64 length) {
  std::vector<DeferredRead> taken;
  std::erase_if(state.waiting, [&](const DeferredRead& read) {
    if (!read.Overlaps(start, length)) return false;
    taken.push_back(read);
    return true;
  });
  for (const DeferredRead& read : taken) {
    GuestFlat::UnprotectDeferredRange(read.address, read.size);
    for (u64 slice = read.address / kSliceSize; slice <= (read.End() - 1) / kSliceSize; ++slice) {
      MemoryInline::g_fullReadablePageBias[slice] = MemoryInline::g_fullPageBias[slice];
      MemoryInline::g_deferredReadCoveredPages[slice] = 0;
    }
  }
  // Two reads can share a MiB, and the loop above opened it for both. So those still waiting are
  // hidden again, after all openings.
  for (const DeferredRead& read : state.waiting) HideSlices(read);
  return taken;
}

}  // namespace

void HideDeferredSlices() {
  DeferredReadState& state = State();
  const std::lock_guard lock(state.mutex);
  for (const DeferredRead& read : state.waiting) HideSlices(read);
}

u64 RegisterDeferredRead(u32 address, u64 size, bool (*materialise)(void*), void* user) {
  constexpr u64 kSpace = u64{1} << 32;
  // Subtracting avoids an overflow: at 0xFFFFF000 at most 0x1000 bytes are left. Tokens start at
  // 1, so 0 can stand for a refusal.
  if (size == 0 || materialise == nullptr || size > kSpace - address) return 0;
  DeferredReadState& state = State();
  const std::lock_guard lock(state.mutex);
  const DeferredRead read{state.nextToken++, address, size, materialise, user};
  state.waiting.push_back(read);
  HideSlices(read);
  GuestFlat::ProtectDeferredRange(address, size);
  return read.token;
}

void ClearDeferredReads() {
  DeferredReadState& state = State();
  const std::lock_guard lock(state.mutex);
  // Spans all 4 GiB and discards the result, so the waiting reads are dropped without running
  // their callbacks.
  TakeOverlapping(state, 0, u64{1} << 32);
}

}  // namespace Memory

bool MemoryInline::ResolveDeferredReads(u32 address, u64 size) {
  if (size == 0) return true;
  // Nearly every call ends here, without the lock.
  const u64 lastSlice = std::min<u64>((address + size - 1) / kSliceSize, kSliceCount - 1);
  const u8* const covered = g_deferredReadCoveredPages;
  if (std::find(covered + address / kSliceSize, covered + lastSlice + 1, 1) ==
      covered + lastSlice + 1) {
    return true;
  }

  std::vector<Memory::DeferredRead> taken;
  {
    Memory::DeferredReadState& state = Memory::State();
    const std::lock_guard lock(state.mutex);
    taken = Memory::TakeOverlapping(state, address, size);
  }
  // The lock is free by now, because a callback that registers or resolves a range would otherwise
  // block on it.
  for (const Memory::DeferredRead& read : taken) {
    if (!read.materialise(read.user)) {
      throw Memory::AccessViolation(address, size, "deferred read materialization failed");
    }
  }
  return true;
}
