/*
 * Makes room in a byte buffer by using the free tail first, then sliding the pending bytes to the
 * front, and growing only as a last resort.
 */
#include "bridge/fifo_storage.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

void GxFifoStorage::EnsureAppendSpace(std::vector<u8>& storage, u64& readOffset, u64 pending,
                                      u64 needed) {
  const u64 size = storage.size();
  if (readOffset > size || pending > size - readOffset) {
    throw std::logic_error("Invalid FIFO storage range");
  }
  if (needed > kMostBytes || pending + needed > kMostBytes) {
    throw std::length_error("FIFO packet exceeds supported hardware packet bound");
  }
  if (needed <= size - readOffset - pending) return;
  if (readOffset != 0) {
    std::memmove(storage.data(), storage.data() + readOffset, pending);
    readOffset = 0;
    if (needed <= size - pending) return;
  }
  // Doubling keeps repeated small appends cheap, and the cap stops it at 16 MiB.
  storage.resize(std::min(std::max(2 * size, pending + needed), kMostBytes));
}
