/*
 * Collects the vertex, uniform, index and array bytes of one batch in host memory and copies them
 * to four GPU buffers when the batch is encoded. The push functions append to the open set and
 * return offsets that also hold in the GPU buffer, since each array is uploaded from offset 0.
 * take_staging swaps the recorded set for a spare or a new one, and return_staging hands it back
 * once it is encoded. create_staging comes before the first push: it reads the device's alignments
 * and makes the open set.
 */
#include "ochre/staging/staging.h"

#include <atomic>
#include <cstring>
#include <mutex>

#include "ochre/core/log.h"
#include "ochre/device/device.h"
#include "ochre/staging/staging_set.h"

namespace ochre::gfx {

wgpu::Buffer g_vertexBuffer;
wgpu::Buffer g_uniformBuffer;
wgpu::Buffer g_indexBuffer;
wgpu::Buffer g_storageBuffer;
StagingCapacities g_stagingCapacities;

namespace {

constexpr Module Log{"ochre::gfx"};

// Buffers are longer than what is admitted: the uniform binding reads its full length from any
// offset, copies push uniforms while a frame is sealed, and shaders read a word past a vertex.
constexpr u64 kSlack = 64 << 10;

u32 g_uniformAlignment = 256;
u32 g_storageAlignment = 256;
u64 g_epoch = 1;
std::unique_ptr<StagingSet> g_open;

// Sets that no frame uses. One is recorded while another is encoded.
struct SpareSets {
  std::mutex mutex;
  std::unique_ptr<StagingSet> set;  // under mutex
};
SpareSets g_spare;

// Divides instead of masking, so the alignment need not be a power of two: 300 at 256 gives 555 /
// 256 * 256 = 512. A sum that wraps round comes out smaller than the size, which is how overflow
// is noticed.
u64 AlignUp(u64 size, u64 alignment) {
  const u64 aligned = (size + alignment - 1) / alignment * alignment;
  if (aligned < size) throw StagingCapacityError("Staging allocation size overflow");
  return aligned;
}

// The range tells the true size while the array advances by the padded one, so the next range
// starts aligned: 100 bytes at alignment 256 give {0, 100}, and the next push starts at 256. Null
// bytes give an empty range at the current end.
Range Push(StagingArray& array, const u8* bytes, u64 size, u64 alignment) {
  if (bytes == nullptr) size = 0;
  const Range range{static_cast<u32>(array.size()), static_cast<u32>(size)};
  const std::span<u8> target = array.Append(size, AlignUp(size, alignment));
  if (size != 0) std::memcpy(target.data(), bytes, size);
  return range;
}

wgpu::Buffer CreateBuffer(const char* label, u64 admitted, wgpu::BufferUsage usage) {
  wgpu::BufferDescriptor descriptor;
  descriptor.label = label;
  descriptor.size = AlignUp(admitted + kSlack, 256);
  descriptor.usage = usage | wgpu::BufferUsage::CopyDst | wgpu::BufferUsage::CopySrc;
  return webgpu::g_device.CreateBuffer(&descriptor);
}

void Write(const wgpu::Buffer& buffer, const StagingArray& array) {
  // WebGPU writes multiples of 4 bytes only. Up to 3 bytes behind the last push go along, and no
  // range names them.
  if (array.size() != 0)
    webgpu::g_queue.WriteBuffer(buffer, 0, array.data(), AlignUp(array.size(), 4));
}

}  // namespace

StagingArray::StagingArray(u64 capacity)
    : bytes_(new u8[capacity + kSlack]), capacity_(capacity + kSlack) {}

std::span<u8> StagingArray::Append(u64 size, u64 padded) {
  // size_ never exceeds capacity_, so this difference cannot wrap, as size_ + padded could. Only
  // `padded` is checked: it must not be less than `size`.
  if (padded > capacity_ - size_)
    Log.fatal("Staging buffer overrun: {} bytes staged, {} more asked", size_, padded);
  const std::span<u8> bytes(bytes_.get() + size_, size);
  size_ += padded;
  return bytes;
}

// Sets are also made later, by take_staging, so the capacities must not change once the GPU
// buffers have been created with them.
StagingSet::StagingSet()
    : vertex(g_stagingCapacities.vertex),
      uniform(g_stagingCapacities.uniform),
      index(g_stagingCapacities.index),
      storage(g_stagingCapacities.storage) {}

void StagingSet::Clear() {
  for (StagingArray* array : {&vertex, &uniform, &index, &storage}) array->Clear();
}

// Every batch overwrites the same buffers from the start, so a batch must be submitted before the
// next one is uploaded.
void StagingSet::Upload() const {
  Write(g_vertexBuffer, vertex);
  Write(g_uniformBuffer, uniform);
  Write(g_indexBuffer, index);
  Write(g_storageBuffer, storage);
}

void create_staging() {
  wgpu::Limits limits;
  webgpu::g_device.GetLimits(&limits);
  g_uniformAlignment = limits.minUniformBufferOffsetAlignment;
  g_storageAlignment = limits.minStorageBufferOffsetAlignment;
  g_vertexBuffer =
      CreateBuffer("Vertex staging", g_stagingCapacities.vertex, wgpu::BufferUsage::Storage);
  g_uniformBuffer =
      CreateBuffer("Uniform staging", g_stagingCapacities.uniform, wgpu::BufferUsage::Uniform);
  g_indexBuffer =
      CreateBuffer("Index staging", g_stagingCapacities.index, wgpu::BufferUsage::Index);
  g_storageBuffer =
      CreateBuffer("Array staging", g_stagingCapacities.storage, wgpu::BufferUsage::Storage);
  g_open = std::make_unique<StagingSet>();
}

void destroy_staging() {
  g_open = nullptr;
  g_spare.set = nullptr;
  for (wgpu::Buffer* buffer : {&g_vertexBuffer, &g_uniformBuffer, &g_indexBuffer, &g_storageBuffer})
    *buffer = nullptr;
}

StagingSet& open_staging() { return *g_open; }

void begin_staging_batch() {
  g_open->Clear();
  ++g_epoch;
}

std::unique_ptr<StagingSet> take_staging() {
  std::unique_ptr<StagingSet> next;
  {
    const std::lock_guard lock(g_spare.mutex);
    next = std::move(g_spare.set);
  }
  // There is no spare at first, or while the other set is still being encoded. Allocating outside
  // the lock keeps return_staging from waiting.
  if (!next) next = std::make_unique<StagingSet>();
  // Now `next` is the recorded batch, and g_open still holds the bytes of an older one until it is
  // cleared below.
  std::swap(next, g_open);
  begin_staging_batch();
  return next;
}

void return_staging(std::unique_ptr<StagingSet> set) {
  const std::lock_guard lock(g_spare.mutex);
  // One spare is kept: a set that was already waiting here is freed.
  g_spare.set = std::move(set);
}

Range push_verts(const u8* bytes, u64 size) { return Push(g_open->vertex, bytes, size, 1); }
Range push_indices(const u8* bytes, u64 size) { return Push(g_open->index, bytes, size, 1); }
Range push_storage(const u8* bytes, u64 size) {
  return Push(g_open->storage, bytes, size, g_storageAlignment);
}
Range push_uniform(const u8* bytes, u64 size) {
  return Push(g_open->uniform, bytes, size, g_uniformAlignment);
}

// The bytes start uninitialised, so the caller has to fill all of them before Upload.
std::pair<std::span<u8>, Range> map_uniform(u64 size) {
  const Range range{static_cast<u32>(g_open->uniform.size()), static_cast<u32>(size)};
  return {g_open->uniform.Append(size, staging_uniform_bytes(size)), range};
}

u64 staging_uniform_bytes(u64 size) { return AlignUp(size, g_uniformAlignment); }
u64 staging_storage_bytes(u64 size) { return AlignUp(size, g_storageAlignment); }

bool staging_has_space(const StagingRequest& request) {
  struct Part {
    u64 asked, admitted, staged;
  };
  const Part parts[] = {{request.vertex, g_stagingCapacities.vertex, g_open->vertex.size()},
                        {request.uniform, g_stagingCapacities.uniform, g_open->uniform.size()},
                        {request.index, g_stagingCapacities.index, g_open->index.size()},
                        {request.storage, g_stagingCapacities.storage, g_open->storage.size()}};
  // No early return: a later part that can never fit must still throw. With 16 MiB admitted and 15
  // staged, asking for 2 returns false, asking for 17 throws.
  bool fits = true;
  for (const Part& part : parts) {
    const u64 admitted = part.admitted / 4 * 4;
    if (part.asked > admitted) {
      throw StagingCapacityError(
          "GPU operation exceeds staging capacity including retained EFB data");
    }
    // What was pushed while sealing may reach into the slack.
    fits = fits && part.staged <= admitted && part.asked <= admitted - part.staged;
  }
  return fits;
}

u64 staging_epoch() { return g_epoch; }

}  // namespace ochre::gfx

namespace ochre {

void submit_staging_commands(const wgpu::CommandBuffer& commands) {
  const std::lock_guard lock(g_queueSubmitMutex);
  webgpu::g_queue.Submit(1, &commands);
}

}  // namespace ochre
