// Turns recorded passes into GPU commands. For the core's own files; encoding thread.
#pragma once

#include <optional>
#include <vector>

#include "ochre/pass/frame_record.h"

namespace ochre::gfx {

// `sample`: draws that have a uniform block for this picture between two frames use it.
void encode_passes(const wgpu::CommandEncoder& encoder, std::vector<RenderPass>& passes,
                   std::optional<u32> sample = std::nullopt);

// A single-sample copy of sample 0, which the copy passes can read.
wgpu::TextureView encode_depth_resolve(const wgpu::CommandEncoder& encoder,
                                       const PassTarget& target);
void destroy_depth_resolve();

}  // namespace ochre::gfx
