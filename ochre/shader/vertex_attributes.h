// WGSL expressions that read vertex attributes out of the raw vertex bytes and the attribute
// arrays.
#pragma once

#include <string>
#include <string_view>

#include "ochre/state/pipeline_config.h"

namespace ochre::gx {

// The variable that holds a loaded attribute, or what stands for an absent one.
std::string vtx_attr(const ShaderConfig& config, u32 attr);

// Loads a present attribute of the vertex numbered by the expression `vertex`.
std::string attr_load(const ShaderConfig& config, u32 attr, std::string_view vertex);

// One vector of a normal that carries three: group 1 is the binormal, 2 the tangent.
std::string normal_group_load(const ShaderConfig& config, u32 group, std::string_view vertex);

}  // namespace ochre::gx
