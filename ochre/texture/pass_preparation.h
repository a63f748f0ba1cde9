// GPU work that must be done before the draws of the open pass, such as converting a texture that
// they sample. Recording thread, with the GPU mutex.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include <functional>
#include <vector>

namespace ochre::gfx {

// Runs on the encoding thread.
using PassPreparation = std::function<void(const wgpu::CommandEncoder&)>;

// In this order, each time that the pass is encoded: once, and again for each picture between two
// frames. False: no pass is open, nothing was kept.
bool queue_pass_preparation(PassPreparation work);
// For whoever closes the pass.
std::vector<PassPreparation> take_pass_preparations();

}  // namespace ochre::gfx
