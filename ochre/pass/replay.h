// Encodes a frame's passes for a picture between it and the frame before.
#pragma once

#include <vector>

#include "ochre/pass/frame_record.h"

namespace ochre::gfx {

// As encode_passes, with the uniform blocks for sample 0, 1 or 2. Afterwards the frame buffer holds
// what it held before, so that the passes can be encoded again. Their batch is uploaded. Encoding
// thread.
void encode_passes_between(const wgpu::CommandEncoder& encoder, std::vector<RenderPass>& passes,
                           u32 sample);

void forget_kept_targets();  // renderer end

}  // namespace ochre::gfx
