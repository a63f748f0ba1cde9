// What follows the combiner: depth from a texture, fog, the wrap to 8 bits, the alpha test and a
// constant destination alpha. Depth in the target is reversed, 1 - the game's.
#pragma once

#include "ochre/shader/shader_text.h"
#include "ochre/state/pipeline_config.h"
#include "ochre/state/shader_info.h"

namespace ochre::gx {

void EmitPixelOutput(const ShaderConfig& config, const ShaderInfo& info, ShaderText& text);

}  // namespace ochre::gx
