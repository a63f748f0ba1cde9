// What form of file an image is, told by its first bytes: names lie.
#pragma once

#include "vod/game_partition.h"

namespace vod {

// Throws DiscError for forms that can't be read. Anything unknown counts as a plain copy of a disc.
DiscImage OpenContainer(std::unique_ptr<ByteSource> file);

}  // namespace vod
