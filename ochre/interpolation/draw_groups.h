// The draws of one frame by a key, each group knowing its counterpart in the frame before.
//
// Counterparts are looked up while draws are recorded, so matching two frames walks over arrays.
#pragma once

#include <cstddef>
#include <vector>

#include "platform/types.h"

namespace ochre::gx {

inline constexpr u32 kNoEntry = ~0u;

class DrawGroups {
 public:
  struct Group {
    u32 counterpart;  // group with this key in the frame before, or kNoEntry
    u32 first;        // entries in the order they were recorded
    u32 last;
  };

  void Clear();
  // Entries are numbered from 0 without gaps. Returns the group that has it now.
  const Group& Add(u64 key, const DrawGroups& previous);

  const std::vector<Group>& All() const { return groups_; }
  // Calls visit(entry) for each entry of a group.
  template <class Visit>
  void ForEach(const Group& group, Visit&& visit) const {
    for (u32 entry = group.first; entry != kNoEntry; entry = next_[entry]) visit(entry);
  }

 private:
  struct Slot {
    u64 key = 0;
    u32 group = kNoEntry;  // kNoEntry: free
  };
  // The slot of this key, or the free one where it belongs. Keys are hashes already.
  size_t SlotOf(u64 key) const;
  void Grow();

  std::vector<Slot> slots_ = std::vector<Slot>(256);  // a power of two, at most half full
  std::vector<Group> groups_;
  std::vector<u32> next_;  // by entry: the next of its group
};

}  // namespace ochre::gx
