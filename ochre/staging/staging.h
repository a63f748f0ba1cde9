// The bytes that the draws of one batch need on the GPU: vertices, uniforms, indices, arrays.
//
// They are collected in host memory that never moves and uploaded when the batch is encoded. A
// batch normally is a frame; a frame that outgrows the buffers is submitted in several. Ranges are
// valid for their batch only. Callers hold the GPU mutex unless a line says otherwise.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include <span>
#include <stdexcept>
#include <utility>

#include "ochre/core/geometry.h"

namespace ochre::gfx {

// What can never fit, whatever was submitted before.
struct StagingCapacityError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Leaves the decoder when the open batch is full: submit it, then decode again from there.
struct StagingBatchFull {};

struct StagingRequest {
  u64 vertex = 0;
  u64 uniform = 0;
  u64 index = 0;
  u64 storage = 0;
};

// Each appends; null bytes count as none. Vertex pushes (and index pushes) lie next to each other
// without gaps, which merging draws relies on. Ask for space first: an overrun is fatal.
Range push_verts(const u8* bytes, u64 size);
Range push_indices(const u8* bytes, u64 size);
Range push_storage(const u8* bytes, u64 size);
Range push_uniform(const u8* bytes, u64 size);
// Uniform bytes to be written in place until the batch ends.
std::pair<std::span<u8>, Range> map_uniform(u64 size);

// A size as it counts in its buffer, padding included. Any thread.
u64 staging_uniform_bytes(u64 size);
u64 staging_storage_bytes(u64 size);

// False: not in this batch. Throws StagingCapacityError when no batch could take it.
bool staging_has_space(const StagingRequest& request);
// Changes with every fresh batch: ranges of an older one are stale.
u64 staging_epoch();

extern wgpu::Buffer g_vertexBuffer;
extern wgpu::Buffer g_uniformBuffer;
extern wgpu::Buffer g_indexBuffer;  // u16
extern wgpu::Buffer g_storageBuffer;

}  // namespace ochre::gfx

namespace ochre {

// Submits under g_queueSubmitMutex. Any thread.
void submit_staging_commands(const wgpu::CommandBuffer& commands);

}  // namespace ochre
