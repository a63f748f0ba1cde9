/*
 * Groups are found through a hash table with linear probing, and the entries of a group form a
 * list through next_. Add looks up the counterpart when a group first appears, so the previous
 * frame's table must be complete by then.
 */
#include "ochre/interpolation/draw_groups.h"

#include <algorithm>
#include <utility>

namespace ochre::gx {

void DrawGroups::Clear() {
  std::ranges::fill(slots_, Slot{});
  groups_.clear();
  next_.clear();
}

size_t DrawGroups::SlotOf(u64 key) const {
  size_t slot = key & (slots_.size() - 1);
  // Ends because the table is at most half full, so there is a free slot.
  while (slots_[slot].group != kNoEntry && slots_[slot].key != key)
    slot = (slot + 1) & (slots_.size() - 1);
  return slot;
}

void DrawGroups::Grow() {
  const std::vector<Slot> old = std::exchange(slots_, std::vector<Slot>(slots_.size() * 2));
  for (const Slot& slot : old) {
    if (slot.group != kNoEntry) slots_[SlotOf(slot.key)] = slot;
  }
}

const DrawGroups::Group& DrawGroups::Add(u64 key, const DrawGroups& previous) {
  const u32 entry = static_cast<u32>(next_.size());
  next_.push_back(kNoEntry);
  Slot& slot = slots_[SlotOf(key)];
  if (slot.group != kNoEntry) {
    Group& group = groups_[slot.group];
    next_[group.last] = entry;
    group.last = entry;
    return group;
  }
  slot = {key, static_cast<u32>(groups_.size())};
  groups_.push_back({previous.slots_[previous.SlotOf(key)].group, entry, entry});
  // Growing replaces the slots, so the reference above is dead afterwards.
  if (groups_.size() * 2 > slots_.size()) Grow();
  return groups_.back();
}

}  // namespace ochre::gx
