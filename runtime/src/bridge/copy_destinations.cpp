/*
 * Finds frame-buffer copies in guest memory that have since been overwritten, and destroys their
 * textures. Each copy is remembered with one hash per page; an invalidated range has the pages it
 * touches hashed again, and a difference drops the copy. The work is done directly on the graphics
 * thread, while other threads queue the range or, if that is refused, leave it in `waiting` for
 * InvalidateWaitingRanges. One mutex guards the records and the waiting ranges.
 */
#include "bridge/copy_destinations.h"

#include <xxhash.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include "bridge/guest_write_generations.h"
#include "bridge/gx_gpu_thread.h"
#include "guest_memory.h"
#include "gx/gx_texture.h"
#include "memory/guest_pointer.h"

namespace {

constexpr u32 kPageBytes = 4096;

struct Range {
  u32 address;
  u32 bytes;
};

struct Copy {
  u32 bytes;
  std::vector<u64> digests;  // by page
};

struct CopyDestinations {
  std::mutex mutex;
  std::map<u32, Copy> copies;  // under mutex; by physical address
  // Bounds how far before a range a copy reaching into it can start. It never shrinks when copies
  // go: too large a value only lengthens a search, too small a one would miss copies.
  u32 largest = 0;             // under mutex; of all sizes ever

  std::vector<Range> waiting;  // under mutex
  std::atomic<bool> anyWaits{false};
};

// Never destroyed: other threads may still report writes while the process ends.
CopyDestinations& Destinations() {
  static auto& destinations = *new CopyDestinations;
  return destinations;
}

// `start` to `end` are physical and meet the copy.
bool PagesChanged(u32 address, const Copy& copy, u64 start, u64 end) {
  // Pages count from the copy's start, not from page boundaries of guest memory. For a copy at
  // 0x1000 of 0x3000 bytes and a write from 0x2800 to 0x2900, the offsets are 0x1800 to 0x18FF, so
  // only page 1 is hashed.
  const u64 first = start > address ? start - address : 0;
  const u64 last = std::min<u64>(end - address, copy.bytes) - 1;
  for (u64 page = first / kPageBytes; page <= last / kPageBytes; ++page) {
    if (CopyPageDigest(address, copy.bytes, static_cast<u32>(page)) != copy.digests[page])
      return true;
  }
  return false;
}

}  // namespace

u64 CopyPageDigest(u32 physicalBase, u32 size, u32 page) {
  const u32 offset = page * kPageBytes;
  const u32 address = (physicalBase + offset) | 0x80000000;
  // The last page may be short: 5000 bytes make one page of 4096 and one of 904. A page outside
  // guest memory hashes to 0 each time and so counts as unchanged.
  const u32 bytes = std::min(size - offset, kPageBytes);
  return Memory::Contains(address, bytes) ? XXH3_64bits(Memory::GetPointer(address, bytes), bytes)
                                          : 0;
}

void RememberEfbCopyDestination(u32 guestAddress, u32 bytes) {
  if (bytes == 0) return;
  const u32 address = CanonicalizeGxMainRamAddress(guestAddress);
  // Rounds up to whole pages, in 64 bits so that the sum cannot wrap.
  Copy copy{bytes, std::vector<u64>((u64{bytes} + kPageBytes - 1) / kPageBytes)};
  for (u32 page = 0; page < copy.digests.size(); ++page) {
    copy.digests[page] = CopyPageDigest(address, bytes, page);
  }
  CopyDestinations& all = Destinations();
  const std::lock_guard lock(all.mutex);
  // A new copy at the same address replaces the old record; overlapping ones that start elsewhere
  // stay.
  all.copies.insert_or_assign(address, std::move(copy));
  all.largest = std::max(all.largest, bytes);
}

void RefreshEfbCopyDestination(u32 physicalAddress, u32 bytes) {
  CopyDestinations& all = Destinations();
  const std::lock_guard lock(all.mutex);
  const u64 end = u64{physicalAddress} + bytes;
  // Starts at the lowest address from which a copy could still reach the range, or at 0 where the
  // subtraction would wrap. With `largest` at 0x2000, a range at 0x5000 is searched from 0x3000.
  auto copy =
      all.copies.lower_bound(physicalAddress > all.largest ? physicalAddress - all.largest : 0);
  for (; copy != all.copies.end() && copy->first < end; ++copy) {
    auto& [address, record] = *copy;
    for (u32 page = 0; page < record.digests.size(); ++page) {
      // What else lies in a page may be the game's: its change must still be found.
      const u64 first = u64{address} + page * kPageBytes;
      const u64 last = std::min(first + kPageBytes, u64{address} + record.bytes);
      if (first >= physicalAddress && last <= end)
        record.digests[page] = CopyPageDigest(address, record.bytes, page);
    }
  }
}

void InvalidateEfbCopyDestinationsForRange(u32 guestAddress, u32 bytes) {
  if (bytes == 0) return;
  if (GxGpuThread::OnGpuThread())
    return InvalidateEfbCopyDestinationsForRangeNow(guestAddress, bytes);
  if (GxGpuThread::QueueInvalidate(guestAddress, bytes)) return;
  // The renderer's stream belongs to the decoding thread, and this may be any other.
  CopyDestinations& all = Destinations();
  const std::lock_guard lock(all.mutex);
  // With no copy recorded there is nothing to drop, so the range need not wait.
  if (all.copies.empty()) return;
  all.waiting.push_back({guestAddress, bytes});
  all.anyWaits = true;
}

void InvalidateWaitingRanges() {
  CopyDestinations& all = Destinations();
  // Tested without the mutex, so a call with nothing waiting takes no lock.
  if (!all.anyWaits) return;
  std::vector<Range> waiting;
  {
    const std::lock_guard lock(all.mutex);
    // The list is moved out and the lock released first, because the calls below lock the same
    // mutex, which is not recursive.
    waiting = std::exchange(all.waiting, {});
    all.anyWaits = false;
  }
  for (const Range& range : waiting)
    InvalidateEfbCopyDestinationsForRangeNow(range.address, range.bytes);
}

void InvalidateEfbCopyDestinationsForRangeNow(u32 guestAddress, u32 bytes) {
  if (bytes == 0) return;
  const u32 start = CanonicalizeGxMainRamAddress(guestAddress);
  const u64 end = u64{start} + bytes;
  std::vector<u32> overwritten;
  CopyDestinations& all = Destinations();
  {
    const std::lock_guard lock(all.mutex);
    auto copy = all.copies.lower_bound(start > all.largest ? start - all.largest : 0);
    while (copy != all.copies.end() && copy->first < end) {
      // The search may begin at copies that end before the range; those are skipped. A copy that
      // meets it but still has the same hashes, as after a write of equal bytes, is kept.
      const bool meets = u64{copy->first} + copy->second.bytes > start;
      if (meets && PagesChanged(copy->first, copy->second, start, end)) {
        overwritten.push_back(copy->first);
        copy = all.copies.erase(copy);
      } else {
        ++copy;
      }
    }
  }
  // Runs after the mutex is released; the records are already erased, so the addresses are all
  // that is needed.
  for (const u32 address : overwritten) GXDestroyCopyTex(GuestToHostPtr(address | 0x80000000, 1));
}
