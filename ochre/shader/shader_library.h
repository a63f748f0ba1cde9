// The WGSL functions that every generated shader starts with: reading vertex bytes in console
// order, and the console's 8-bit combiner arithmetic.
#pragma once

#include <string_view>

namespace ochre::gx {

extern const std::string_view kShaderLibrary;

}  // namespace ochre::gx
