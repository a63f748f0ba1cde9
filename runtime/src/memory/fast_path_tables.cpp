/*
 * Turns the regions into tables with an entry per MiB, so that the upper 12 bits of a guest
 * address lead to host memory. Building fills the page table and a bias for each MiB that is open
 * throughout; refreshing derives the readable and writable biases from these and closes what guest
 * code or waiting reads cover. A bias of 0 means that there is no direct way. Building doesn't
 * remove old entries, so clearing has to come first when the regions change.
 */
#include "memory/fast_path_tables.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>

#include "memory/deferred_reads.h"
#include "memory/executable_ranges.h"
#include "memory/regions.h"
#include "memory_inline.h"

namespace MemoryInline {

PageTableEntry g_pageTable[kSliceCount];
s64 g_fullPageBias[kSliceCount];
s64 g_fullReadablePageBias[kSliceCount];
s64 g_fullWritablePageBias[kSliceCount];
s64* g_sparseWritablePageTables[kSliceCount];
u8 g_deferredReadCoveredPages[kSliceCount];

}  // namespace MemoryInline

namespace Memory {
namespace {

using namespace MemoryInline;

constexpr u32 kPagesPerSlice = 256;
using SparseTable = std::array<s64, kPagesPerSlice>;

// Owns what g_sparseWritablePageTables points to.
std::array<std::unique_ptr<SparseTable>, kSliceCount>& SparseWritablePageTableStorage() {
  static auto& storage = *new std::array<std::unique_ptr<SparseTable>, kSliceCount>;
  return storage;
}

void PublishSparseTable(u32 slice, std::unique_ptr<SparseTable> table) {
  // The pointer changes before the old table is freed in the next line, so it doesn't point to
  // freed memory in between.
  g_sparseWritablePageTables[slice] = table ? table->data() : nullptr;
  SparseWritablePageTableStorage()[slice] = std::move(table);
}

// Null when the whole MiB is guest code: then no page needs a direct way.
std::unique_ptr<SparseTable> BuildSparseTable(u32 slice) {
  auto table = std::make_unique<SparseTable>();
  const u8* guards = RecompMod::g_executableWriteGuardPages + slice * kPagesPerSlice;
  bool anyOpen = false;
  bool anyGuarded = false;
  // An open page gets the bias of its whole MiB, a guarded one 0.
  for (u32 page = 0; page < kPagesPerSlice; ++page) {
    (*table)[page] = guards[page] != 0 ? 0 : g_fullPageBias[slice];
    (guards[page] != 0 ? anyGuarded : anyOpen) = true;
  }
  return anyOpen && anyGuarded ? std::move(table) : nullptr;
}

void AddToPageTable(const Region& region) {
  if (region.mappedSize == 0) return;
  const u64 end = region.base + region.mappedSize;
  // Begins at the first MiB boundary in the region. The last entry may be short: 0x180000 bytes at
  // 0x80000000 give 0x100000 valid bytes in MiB 0x800 and 0x80000 in 0x801.
  for (u64 base = (region.base + kSliceSize - 1) / kSliceSize * kSliceSize; base < end;
       base += kSliceSize) {
    g_pageTable[base / kSliceSize] = {region.host + (base - region.base),
                                      static_cast<u32>(std::min<u64>(end - base, kSliceSize))};
  }
}

// An access of 8 bytes that starts in the MiB must be able to end in the next one.
bool RunsIntoNextSlice(u32 slice) {
  const PageTableEntry& entry = g_pageTable[slice];
  const PageTableEntry& next = g_pageTable[slice + 1];
  // An access of 8 bytes at the last byte of the MiB needs 7 from the next, and they must follow
  // directly in host memory.
  return entry.host != nullptr && entry.validBytes == kSliceSize && next.host != nullptr &&
         next.validBytes >= 7 && next.host == entry.host + kSliceSize;
}

}  // namespace

void ClearFastPathTables() {
  std::fill_n(g_pageTable, kSliceCount, PageTableEntry{});
  std::fill_n(g_fullPageBias, kSliceCount, 0);
  std::fill_n(g_fullReadablePageBias, kSliceCount, 0);
  std::fill_n(g_fullWritablePageBias, kSliceCount, 0);
  std::fill_n(g_deferredReadCoveredPages, kSliceCount, u8{0});
  for (u32 slice = 0; slice < kSliceCount; ++slice) PublishSparseTable(slice, nullptr);
}

void BuildFastPathTables() {
  for (const Region& region : Regions()) AddToPageTable(region);
  // Stops one short of the end, because each MiB is compared with its successor.
  for (u32 slice = 0; slice + 1 < kSliceCount; ++slice) {
    if (!RunsIntoNextSlice(slice)) continue;
    // Host address minus guest address, plus 1 so that a difference of 0 isn't taken for a closed
    // MiB. MiB 0x800 at host 0x100080000000 gives 0x100000000001.
    g_fullPageBias[slice] =
        reinterpret_cast<s64>(g_pageTable[slice].host) - static_cast<s64>(slice) * kSliceSize + 1;
  }
  RefreshFastPathTables();
}

void RefreshFastPathTables() {
  for (u32 slice = 0; slice < kSliceCount; ++slice) {
    const bool guarded = RecompMod::g_executableWriteGuardCoarsePages[slice] != 0;
    g_fullReadablePageBias[slice] = g_fullPageBias[slice];
    g_deferredReadCoveredPages[slice] = 0;
    g_fullWritablePageBias[slice] = guarded ? 0 : g_fullPageBias[slice];
    PublishSparseTable(slice,
                       guarded && g_fullPageBias[slice] != 0 ? BuildSparseTable(slice) : nullptr);
  }
  // Has to come last: the loop has just opened the MiBs of waiting reads, too.
  HideDeferredSlices();
}

}  // namespace Memory
