/*
 * Keeps a host copy of palette memory, with a loaded flag for each byte and a change counter for
 * each 512-byte block. Load raises the counters only when it brings something new, Span gives out
 * fully loaded ranges, and Generation sums the counters under a range so that its user can notice
 * changes.
 */
#include "bridge/tlut_memory.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <stdexcept>

KelvaneTlutMemory& g_kelvaneTlutMemory = *new KelvaneTlutMemory;

namespace {

// Comparing the flags with themselves shifted by one proves all neighbours equal, so checking the
// first is enough.
bool AllSet(const u8* flags, u32 count) {
  return count == 0 || (flags[0] == 1 && std::memcmp(flags, flags + 1, count - 1) == 0);
}

}  // namespace

KelvaneTlutMemory::KelvaneTlutMemory()
    : data_(kBytes), loaded_(kBytes), generations_(kBytes / kBlockBytes) {}

void KelvaneTlutMemory::Load(u32 offset, const u8* source, u32 bytes) {
  // Subtracting from kBytes cannot wrap around, as offset + bytes could.
  if (offset > kBytes || bytes > kBytes - offset || (source == nullptr && bytes != 0)) {
    throw std::out_of_range("TLUT transfer exceeds TMEM");
  }
  ++loads;
  if (bytes == 0) return;
  const bool same =
      AllSet(&loaded_[offset], bytes) && std::memcmp(&data_[offset], source, bytes) == 0;
  if (same) return;  // games load the same palette again for each object
  std::memcpy(&data_[offset], source, bytes);
  std::memset(&loaded_[offset], 1, bytes);
  // Partly covered blocks count too: 1024 bytes at offset 512 raise blocks 1 and 2.
  for (u32 block = offset / kBlockBytes; block <= (offset + bytes - 1) / kBlockBytes; ++block) {
    ++generations_[block];
  }
}

const u8* KelvaneTlutMemory::Span(u32 offset, u32 bytes) const {
  const bool inside = offset <= kBytes && bytes <= kBytes - offset;
  if (!inside || !AllSet(loaded_.data() + offset, bytes)) {
    throw std::runtime_error(
        "Palette references TLUT bytes not loaded by the original GPU commands");
  }
  return data_.data() + offset;
}

u64 KelvaneTlutMemory::Generation(u32 offset, u32 bytes) const {
  const auto first = generations_.begin() + offset / kBlockBytes;
  return std::accumulate(first, generations_.begin() + (offset + bytes - 1) / kBlockBytes + 1,
                         u64{0});
}
