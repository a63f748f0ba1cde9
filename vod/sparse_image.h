// Images that leave out the unused parts of a disc: WBFS and CISO. Both are a list of equal blocks.
#pragma once

#include <memory>

#include "vod/byte_source.h"

namespace vod {

// The disc inside. What was left out reads as zeros. Throw DiscError.
std::unique_ptr<ByteSource> OpenWbfs(std::unique_ptr<ByteSource> file);
std::unique_ptr<ByteSource> OpenCiso(std::unique_ptr<ByteSource> file);

}  // namespace vod
