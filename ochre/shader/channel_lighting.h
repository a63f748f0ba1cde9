// The two rasterised colour channels: material, ambient and light in the console's 8-bit
// arithmetic, per vertex or per pixel.
#pragma once

#include <string>

#include "ochre/shader/shader_text.h"
#include "ochre/state/pipeline_config.h"
#include "ochre/state/shader_info.h"

namespace ochre::gx {

// The fragment stage finds channel n as `rast{n}`.
void EmitChannels(const ShaderConfig& config, const ShaderInfo& info, ShaderText& text);

// Channel n as the vertex stage knows it, for texture coordinates made from colours.
std::string VertexChannelName(const ShaderConfig& config, u32 channel);

}  // namespace ochre::gx
