// The console's texture environment: up to 16 stages of 8-bit colour and alpha arithmetic, as
// straight-line code over the register variables `prev`, `tevreg0`, `tevreg1` and `tevreg2`.
#pragma once

#include "ochre/shader/shader_text.h"
#include "ochre/state/pipeline_config.h"
#include "ochre/state/shader_info.h"

namespace ochre::gx {

void EmitTevRegisters(const ShaderInfo& info, ShaderText& text);

// Ends with the result in `prev`.
void EmitTevStages(const ShaderConfig& config, ShaderText& text);

}  // namespace ochre::gx
