// Textures of another size, made by a thread of their own while the game draws on with the old
// ones.
//
// A driver without a graphics card makes textures only between two pictures. The game would be
// heard to wait for that.
#pragma once

#include <chrono>
#include <future>
#include <optional>
#include <utility>

#include "ochre/core/geometry.h"
#include "platform/thread.h"

namespace ochre::webgpu {

// Called again and again while there is nothing of this size yet. `next` is what is in the making;
// it may be of a size that nobody wants any more.
template <class Made, class Make>
std::optional<Made> take_made_aside(std::shared_future<Made>& next, gfx::Size size, Make make) {
  if (next.valid()) {
    if (next.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return {};
    const Made made = std::exchange(next, {}).get();
    if (made.HasSize(size)) return made;
  }
  next = std::async(std::launch::async, [make] {
           platform::NameCurrentThread("Ochre resize");
           return make();
         }).share();
  return {};
}

}  // namespace ochre::webgpu
