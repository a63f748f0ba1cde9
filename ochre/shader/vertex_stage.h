// The vertex stage: reads a vertex, transforms it, widens lines and points into quads, and makes
// texture coordinates.
#pragma once

#include "ochre/shader/shader_text.h"
#include "ochre/state/pipeline_config.h"
#include "ochre/state/shader_info.h"

namespace ochre::gx {

// First: attributes, position and normal, as `in_*`, `mv_pos`, `mv_nrm` and `out.pos`.
void EmitVertexTransform(const ShaderConfig& config, ShaderText& text);

// After the colour channels: each coordinate that the fragment stage reads, there as `tex{n}_uv`.
void EmitTexCoords(const ShaderConfig& config, const ShaderInfo& info, ShaderText& text);

}  // namespace ochre::gx
