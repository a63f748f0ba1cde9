// Guest memory that waits for copies which the GPU has not finished yet.
//
// On the console a copy is there at once. Here it comes frames later, and the game may have written
// the same memory by then: it wants its own bytes, so such a copy is dropped. Other copies may have
// arrived there too. They are no writes of the game, and the newest one counts. Not thread-safe.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "platform/types.h"

namespace ochre::gfx::efb_ram {

// One copy's place. Release it when the copy will not arrive.
struct AwaitedBytes;
using Awaited = std::shared_ptr<AwaitedBytes>;

class AwaitedCopies {
 public:
  // Every copy takes its place in the order, also one that is not awaited.
  u64 Next() { return ++lastOrder_; }
  Awaited Expect(std::span<u8> destination, u64 order);
  // Writes `value` into all of it until the copy arrives.
  void Fill(const Awaited& copy, u8 value);
  // Writes the bytes that no newer copy has taken, and returns where. Nowhere: the game has written
  // there since.
  std::vector<std::span<u8>> Deliver(const Awaited& copy, std::span<const u8> bytes);
  // For a copy that was not awaited: writes all of it.
  void Write(std::span<u8> destination, std::span<const u8> bytes, u64 order);

 private:
  void Note(std::span<const u8> written, u64 order);

  std::vector<std::weak_ptr<AwaitedBytes>> copies_;
  u64 lastOrder_ = 0;
};

}  // namespace ochre::gfx::efb_ram
