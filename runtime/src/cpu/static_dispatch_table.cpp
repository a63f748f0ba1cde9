/*
 * Finds the dispatch record for a guest address. The address's upper bits lead through a segment
 * and a page to a short run of the table's entries, and a binary search then looks for the exact
 * address in it. The search also works alone on any array sorted by guest address.
 */
#include "cpu/static_dispatch_table.h"

#include <algorithm>

constinit const StaticIndirectDispatchTable* g_publishedStaticIndirectDispatchTable = nullptr;

const RawDispatchRecord* FindDispatchRecord(const RawDispatchRecord* records, u64 count,
                                            u32 guestAddress) {
  const RawDispatchRecord* end = records + count;
  const RawDispatchRecord* found = std::lower_bound(
      records, end, guestAddress,
      [](const RawDispatchRecord& record, u32 address) { return record.guestAddress < address; });
  // lower_bound gives the first record not below the address, which may be the end or a later
  // address.
  return found != end && found->guestAddress == guestAddress ? found : nullptr;
}

const RawDispatchRecord* FindInStaticDispatchTable(const StaticIndirectDispatchTable* table,
                                                   u32 guestAddress) {
  if (!table || !table->segments || !table->entries || table->entryCount == 0) return nullptr;
  // Address 0x80123456 selects segment 0x80 and page 0x123, so there must be 256 segments. A
  // segment stores only its pages from firstPage on.
  const StaticIndirectDispatchSegment& segment = table->segments[guestAddress >> 24];
  const u32 page = (guestAddress >> 12) & 0xFFF;
  if (!segment.pages || page < segment.firstPage || page - segment.firstPage >= segment.pageCount) {
    return nullptr;
  }
  const StaticIndirectDispatchPage& slot = segment.pages[page - segment.firstPage];
  // Written as a subtraction so that a large firstEntry plus entryCount can't wrap round and pass.
  if (slot.firstEntry > table->entryCount ||
      slot.entryCount > table->entryCount - slot.firstEntry) {
    return nullptr;
  }
  return FindDispatchRecord(table->entries + slot.firstEntry, slot.entryCount, guestAddress);
}
