/*
 * Copies the depth buffer to the processor without stopping the renderer. A request is a flag that
 * the encoding thread picks up; it then claims one of three slots, records a compute pass that
 * samples depth into a buffer, and copies that into a mappable one. Once the commands are
 * submitted, after_submit starts the mapping, and its callback stores the values as the latest
 * snapshot and frees the slot. Requests, slots and the snapshot share g_mutex, because callers,
 * the encoding thread and callbacks all touch them.
 */
#include "ochre/pass/depth_peek.h"

#include <algorithm>
#include <array>
#include <limits>
#include <mutex>
#include <utility>

#include "ochre/core/log.h"
#include "ochre/core/never_destroyed.h"
#include "ochre/core/video_mode.h"
#include "ochre/device/device.h"
#include "ochre/pass/encoding.h"
#include "ochre/state/gx_state.h"
#include "platform/precise_sleep.h"

namespace ochre::gfx::depth_peek {
namespace {

constexpr Module Log{"ochre::gfx::depth_peek"};

constexpr s64 kLeastNanosBetween = 33'333'333;
// Must equal the shader's workgroup_size, as Encode divides by it to count groups.
constexpr u32 kGroupSide = 8;  // pixels

// One invocation a pixel of the game. The depth buffer is reversed: what is near is 1.
constexpr const char* kShader = R"(
struct Params { dstSize: vec2u, srcSize: vec2u, offset: vec2f, scale: vec2f }
@group(0) @binding(0) var source: texture_depth_2d;
@group(0) @binding(1) var<storage, read_write> values: array<u32>;
@group(0) @binding(2) var<uniform> params: Params;

@compute @workgroup_size(8, 8)
fn cs_main(@builtin(global_invocation_id) id: vec3u) {
  if (any(id.xy >= params.dstSize)) { return; }
  let place = floor(params.offset + (vec2f(id.xy) + 0.5) * params.scale);
  let texel = clamp(vec2i(place), vec2i(0), vec2i(params.srcSize) - 1);
  let depth = clamp(1 - textureLoad(source, texel, 0), 0, 1);
  values[id.y * params.dstSize.x + id.x] = min(u32(depth * 16777216), 0xFFFFFFu);
}
)";

// Uploaded as it is into the shader's Params, where frameBuffer is dstSize and target is srcSize.
// Four pairs of 8 bytes leave no padding, which the assertion below holds to.
struct Params {
  Size frameBuffer;
  Size target;
  f32 offset[2] = {0, 0};
  f32 scale[2] = {1, 1};
};
static_assert(sizeof(Params) == 32);

// A snapshot on its way from the GPU.
struct Slot {
  // kEncoded lasts from recording until after_submit, kMapping until the callback has run. Only a
  // kFree slot may be taken or given new buffers.
  enum class State : u8 { kFree, kEncoded, kMapping };
  State state = State::kFree;
  Size size;
  wgpu::Buffer storage;
  wgpu::Buffer readback;
  // Made last, so its presence means that the other two exist as well.
  wgpu::Buffer params;

  // Widened before multiplying, so large sizes do not wrap in 32 bits. 640 x 480 gives 1228800.
  u64 Bytes() const { return u64{size.width} * size.height * sizeof(u32); }
};

struct Snapshot {
  Size size;
  std::vector<u32> values;  // row by row
};

struct Requests {
  bool requested = false;
  s64 nextNanos = 0;  // no snapshot starts before
  // Where the next search starts, so that the slots take turns.
  size_t nextSlot = 0;
  std::array<Slot, 3> slots;
  Snapshot latest;
};
std::mutex g_mutex;
NeverDestroyed<Requests> g_requests;               // under g_mutex
NeverDestroyed<wgpu::ComputePipeline> g_pipeline;  // encoding thread; made for the first snapshot

wgpu::ComputePipeline CreatePipeline() {
  wgpu::ShaderSourceWGSL source;
  source.code = kShader;
  const wgpu::ShaderModuleDescriptor module{.nextInChain = &source, .label = "Depth Peek Pipeline"};
  const wgpu::ComputePipelineDescriptor descriptor{
      .label = "Depth Peek Pipeline",
      .compute = {.module = webgpu::g_device.CreateShaderModule(&module), .entryPoint = "cs_main"}};
  return webgpu::g_device.CreateComputePipeline(&descriptor);
}

wgpu::Buffer CreateBuffer(const char* label, wgpu::BufferUsage usage, u64 size) {
  const wgpu::BufferDescriptor descriptor{.label = label, .usage = usage, .size = size};
  return webgpu::g_device.CreateBuffer(&descriptor);
}

// Keeps the buffers while the size is the same and otherwise makes new ones. On failure params
// stays empty, so the slot does not pass for a fitting one and the next call tries again.
bool FitSlot(Slot& slot, Size size) {
  if (slot.params && slot.size == size) return true;
  slot = {};
  slot.size = size;
  if (slot.Bytes() > std::numeric_limits<u32>::max()) return false;
  using enum wgpu::BufferUsage;
  slot.storage = CreateBuffer("Depth Peek Storage Buffer", Storage | CopySrc, slot.Bytes());
  slot.readback = CreateBuffer("Depth Peek Readback Buffer", MapRead | CopyDst, slot.Bytes());
  if (slot.storage && slot.readback)
    slot.params = CreateBuffer("Depth Peek Params Buffer", Uniform | CopyDst, sizeof(Params));
  return slot.params != nullptr;
}

// Uses up the flag and starts the waiting time in one locked step. Several requests before that
// count as one.
bool TakeRequest() {
  const std::lock_guard lock(g_mutex);
  Requests& requests = g_requests.value;
  if (!requests.requested) return false;
  const s64 now = platform::SteadyNanos();
  if (now < requests.nextNanos) return false;
  requests.requested = false;
  requests.nextNanos = now + kLeastNanosBetween;
  return true;
}

// A copy of the slot, whose buffers stay alive with it; without buffers when none is free.
Slot TakeSlot(Size size) {
  const std::lock_guard lock(g_mutex);
  Requests& requests = g_requests.value;
  // Goes round once from nextSlot: with nextSlot 2 it tries 2, 0, 1. Busy slots are skipped before
  // FitSlot can touch them, so a new frame buffer size never takes buffers from a snapshot under
  // way.
  for (size_t i = 0; i < requests.slots.size(); ++i) {
    const size_t index = (requests.nextSlot + i) % requests.slots.size();
    Slot& slot = requests.slots[index];
    if (slot.state != Slot::State::kFree || !FitSlot(slot, size)) continue;
    requests.nextSlot = (index + 1) % requests.slots.size();
    slot.state = Slot::State::kEncoded;
    return slot;
  }
  return {};
}

// Finds where in the render target each game pixel lies. Fitting 640 x 480 into 1920 x 1080 takes
// the smaller ratio, 2.25, and centres 1440 pixels with an offset of 240; game pixel 0 then reads
// texel floor(240 + 0.5 * 2.25) = 241. Stretching uses 3 and 2.25 without an offset, and
// pass-through reads texels one to one. The frame buffer's sides must not be zero.
Params ParamsFor(const FrameMapping& mapping, Size target) {
  Params params{.frameBuffer = mapping.frameBuffer, .target = target};
  if (mapping.viewportPolicy == gx::kViewportPassThrough) return params;
  const f32 game[2] = {f32(mapping.frameBuffer.width), f32(mapping.frameBuffer.height)};
  const f32 drawn[2] = {f32(target.width), f32(target.height)};
  const bool stretched = mapping.viewportPolicy == 1 || mapping.viewportPolicy == 3;
  const f32 fitting = std::min(drawn[0] / game[0], drawn[1] / game[1]);
  for (u32 axis = 0; axis < 2; ++axis) {
    params.scale[axis] = stretched ? drawn[axis] / game[axis] : fitting;
    if (!stretched) params.offset[axis] = (drawn[axis] - fitting * game[axis]) * 0.5f;
  }
  return params;
}

// The shader turns the reversed depth round and scales it to 24 bits: a stored 0.75 becomes 0.25 *
// 16777216 = 4194304. A stored 0 would give 16777216 and is held at 16777215.
void Encode(const wgpu::CommandEncoder& encoder, const wgpu::TextureView& depth, const Slot& slot) {
  const wgpu::BindGroupEntry entries[] = {
      {.binding = 0, .textureView = depth},
      {.binding = 1, .buffer = slot.storage, .size = slot.Bytes()},
      {.binding = 2, .buffer = slot.params, .size = sizeof(Params)},
  };
  if (!g_pipeline.value) g_pipeline.value = CreatePipeline();
  const wgpu::BindGroupDescriptor group{.label = "Depth Peek Bind Group",
                                        .layout = g_pipeline.value.GetBindGroupLayout(0),
                                        .entryCount = std::size(entries),
                                        .entries = entries};
  const wgpu::ComputePassDescriptor descriptor{.label = "Depth Peek Compute Pass"};
  const wgpu::ComputePassEncoder pass = encoder.BeginComputePass(&descriptor);
  pass.SetPipeline(g_pipeline.value);
  pass.SetBindGroup(0, webgpu::g_device.CreateBindGroup(&group));
  // Rounded up so that the last columns and rows are covered: a width of 636 needs 80 groups,
  // which reach 640. The shader returns early for the four columns beyond.
  pass.DispatchWorkgroups((slot.size.width + kGroupSide - 1) / kGroupSide,
                          (slot.size.height + kGroupSide - 1) / kGroupSide);
  pass.End();
  // WebGPU lets a MapRead buffer be used otherwise only as a copy destination, so the shader
  // cannot write into it directly.
  encoder.CopyBufferToBuffer(slot.storage, 0, slot.readback, 0, slot.Bytes());
}

void CompleteMap(const wgpu::Buffer& readback, wgpu::MapAsyncStatus status,
                 wgpu::StringView message) {
  const std::lock_guard lock(g_mutex);
  Requests& requests = g_requests.value;
  // Searched by buffer rather than by index: after a reset the slots are new ones, and a late
  // callback must not free them.
  const auto slot = std::ranges::find(requests.slots, readback.Get(),
                                      [](const Slot& each) { return each.readback.Get(); });
  if (slot == requests.slots.end()) return;  // forgotten meanwhile
  // Marked free early, but the lock is held to the end, so nobody takes the slot before Unmap.
  slot->state = Slot::State::kFree;
  if (status == wgpu::MapAsyncStatus::Success) {
    if (const auto* values = static_cast<const u32*>(readback.GetConstMappedRange())) {
      requests.latest.size = slot->size;
      requests.latest.values.assign(values, values + slot->Bytes() / sizeof(u32));
    }
    // A buffer that is still mapped may not be used in a submission, so the slot's next copy
    // depends on this.
    readback.Unmap();
  } else if (status == wgpu::MapAsyncStatus::Error) {
    Log.report(OCHRE_LOG_WARNING, "Depth Peek readback mapping failed {}: {}", "Error",
               std::string_view(message));
  }
}

}  // namespace

void request_snapshot() {
  const std::lock_guard lock(g_mutex);
  g_requests.value.requested = true;
}

bool read_latest(u16 x, u16 y, u32& z) {
  const std::lock_guard lock(g_mutex);
  const Snapshot& latest = g_requests.value.latest;
  if (x >= latest.size.width || y >= latest.size.height || latest.values.empty()) return false;
  // Rows follow one another: x 5, y 2 at width 640 reads value 1285.
  z = latest.values[size_t{y} * latest.size.width + x] & 0xFFFFFF;
  return true;
}

void poll() {
  // Mapping callbacks may run inside this call and take g_mutex, so it must not be held here.
  if (webgpu::g_instance) webgpu::g_instance.ProcessEvents();
}

FrameMapping capture_frame_mapping() {
  return {vi::configured_fb_size(), gx::g_gxState.viewportPolicy};
}

void encode_frame_snapshot(const wgpu::CommandEncoder& encoder, const PassTarget& target,
                           const FrameMapping& mapping) {
  if (!TakeRequest()) return;
  // Besides having nothing to read, zero sizes would lead ParamsFor to divide by zero.
  if (!target.depthView || mapping.frameBuffer.width == 0 || mapping.frameBuffer.height == 0 ||
      target.size.width == 0 || target.size.height == 0)
    return;
  const Slot slot = TakeSlot(mapping.frameBuffer);
  if (!slot.params) return;
  const Params params = ParamsFor(mapping, target.size);
  // The queue performs this write before commands submitted later. Snapshots under way have slots
  // of their own, so their parameters are not overwritten.
  webgpu::g_queue.WriteBuffer(slot.params, 0, &params, sizeof(params));
  // The compute shader reads a single-sample texture, so multisampled depth is first resolved by a
  // pass in the same encoder.
  Encode(encoder, target.samples > 1 ? encode_depth_resolve(encoder, target) : target.depthView,
         slot);
}

// Call it only once the encoder is submitted: a buffer with a mapping pending may not be used in a
// submission.
void after_submit() {
  std::vector<wgpu::Buffer> submitted;
  {
    const std::lock_guard lock(g_mutex);
    for (Slot& slot : g_requests.value.slots) {
      if (slot.state != Slot::State::kEncoded) continue;
      slot.state = Slot::State::kMapping;
      submitted.push_back(slot.readback);
    }
  }
  // Done without the lock, because a spontaneous callback may run at once on this thread and would
  // lock g_mutex a second time.
  for (const wgpu::Buffer& readback : submitted) {
    readback.MapAsync(wgpu::MapMode::Read, 0, readback.GetSize(),
                      wgpu::CallbackMode::AllowSpontaneous,
                      [readback](wgpu::MapAsyncStatus status, wgpu::StringView message) {
                        CompleteMap(readback, status, message);
                      });
  }
}

void shutdown() {
  testing::reset();
  g_pipeline.value = nullptr;
}

void testing::reset() {
  // Buffers are released outside the lock, which their callbacks take.
  Requests forgotten;
  // Locals are destroyed in reverse order, so this lock, declared second, is released before the
  // forgotten slots are.
  const std::lock_guard lock(g_mutex);
  std::swap(g_requests.value, forgotten);
}

bool testing::snapshot_requested() {
  const std::lock_guard lock(g_mutex);
  return g_requests.value.requested;
}

void testing::set_latest(u32 width, u32 height, const std::vector<u32>& values) {
  const std::lock_guard lock(g_mutex);
  g_requests.value.latest = {{width, height}, values};
}

}  // namespace ochre::gfx::depth_peek
