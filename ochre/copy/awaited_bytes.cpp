/*
 * Keeps for each awaited copy a picture of its destination and a mask of the bytes that newer
 * copies took. Deliver compares memory with that picture to find the game's writes. Whatever a
 * copy writes goes through Note, which brings the other awaited copies up to date.
 */
#include "ochre/copy/awaited_bytes.h"

#include <algorithm>

namespace ochre::gfx::efb_ram {

struct AwaitedBytes {
  std::span<u8> destination;
  std::vector<u8> seen;     // what lay there, and what other copies wrote since
  std::vector<bool> taken;  // by a newer copy
  u64 order;
};

Awaited AwaitedCopies::Expect(std::span<u8> destination, u64 order) {
  std::erase_if(copies_, [](const auto& copy) { return copy.expired(); });
  const auto copy =
      std::make_shared<AwaitedBytes>(AwaitedBytes{destination,
                                                  {destination.begin(), destination.end()},
                                                  std::vector<bool>(destination.size()),
                                                  order});
  copies_.push_back(copy);
  return copy;
}

void AwaitedCopies::Fill(const Awaited& copy, u8 value) {
  std::ranges::fill(copy->destination, value);
  // Note skips the copy's own order, so `seen` is filled here; else Deliver would take the fill
  // for a write of the game.
  std::ranges::fill(copy->seen, value);
  Note(copy->destination, copy->order);
}

std::vector<std::span<u8>> AwaitedCopies::Deliver(const Awaited& copy, std::span<const u8> bytes) {
  const auto& [destination, seen, taken, order] = *copy;
  for (size_t i = 0; i < destination.size(); ++i) {
    // One changed byte drops the whole copy, and before anything is written.
    if (!taken[i] && destination[i] != seen[i]) return {};
  }
  std::vector<std::span<u8>> written;
  for (size_t i = 0; i < destination.size();) {
    // Finds the end of the run with the same flag: with taken = 0 0 1 1 0 the bytes 0-1 and 4 are
    // written.
    const auto end = std::find(taken.begin() + static_cast<s64>(i), taken.end(), !taken[i]);
    const size_t next = static_cast<size_t>(end - taken.begin());
    if (!taken[i]) {
      written.push_back(destination.subspan(i, next - i));
      Write(written.back(), bytes.subspan(i, next - i), order);
    }
    i = next;
  }
  return written;
}

void AwaitedCopies::Write(std::span<u8> destination, std::span<const u8> bytes, u64 order) {
  std::ranges::copy(bytes, destination.begin());
  Note(destination, order);
}

// Older copies may not write there any more; newer ones must not take it for the game's.
void AwaitedCopies::Note(std::span<const u8> written, u64 order) {
  for (const auto& weak : copies_) {
    const Awaited other = weak.lock();
    if (other == nullptr || other->order == order) continue;
    const u8* const begin = other->destination.data();
    const u8* const first = std::max(begin, written.data());
    const u8* const last =
        std::min(begin + other->destination.size(), written.data() + written.size());
    for (const u8* byte = first; byte < last; ++byte) {
      // When copy 5 writes over the places of copies 3 and 7, copy 3 loses those bytes and copy 7
      // notes them as seen.
      if (other->order < order) {
        other->taken[static_cast<size_t>(byte - begin)] = true;
      } else {
        other->seen[static_cast<size_t>(byte - begin)] = *byte;
      }
    }
  }
}

}  // namespace ochre::gfx::efb_ram
