// Every texture read of a draw's shader, with the indirect stages that bend coordinates.
//
// Coordinates are fixed-point: 1/128 texel, 24 bits with sign. Stage i finds its texel as
// `sampled{i}`, bump alphas read the bytes `t_IndTexCoord{k}` of indirect stage k.
#pragma once

#include "ochre/shader/shader_text.h"
#include "ochre/state/pipeline_config.h"
#include "ochre/state/shader_info.h"

namespace ochre::gx {

void EmitTextureBindings(const ShaderInfo& info, ShaderText& text);
void EmitTextureSamples(const ShaderConfig& config, const ShaderInfo& info, ShaderText& text);

}  // namespace ochre::gx
