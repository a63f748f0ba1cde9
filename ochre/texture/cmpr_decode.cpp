/*
 * Decodes CMPR blocks into RGBA8 texels with a compute shader. queue uploads the guest bytes
 * unchanged, makes one bind group for each mip level and hands a closure to
 * queue_pass_preparation; that closure later records one dispatch for each level. The layout and
 * the deferred pipeline sit in s_decoder, so initialize must run before queue. When verification
 * is wanted, the texture is also decoded on the processor, the closure adds copies into readback
 * buffers, and complete_verifications compares both results afterwards. The list of waiting checks
 * is shared between these steps under a mutex.
 */
#include "ochre/texture/cmpr_decode.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <future>
#include <memory>
#include <mutex>
#include <string_view>
#include <utility>
#include <vector>

#include "ochre/core/log.h"
#include "ochre/core/never_destroyed.h"
#include "ochre/core/render_target.h"
#include "ochre/device/device.h"
#include "ochre/texture/pass_preparation.h"
#include "ochre/texture/texture_decode.h"
#include "ochre/texture/tile_layout.h"

namespace ochre::gfx::tex_cmpr_decode {
namespace {

constexpr Module Log{"ochre::gfx::tex_cmpr_decode"};

// Must equal the shader's workgroup_size, because Run divides the level's size by it.
constexpr u32 kGroupSide = 8;  // texels
// WebGPU's default limits want uniform offsets in multiples of 256, so the 16 bytes of each
// level's Params take a whole slot.
constexpr u32 kParamsStride = 256;
// Counts textures, not levels, and over the whole run: not even shutdown resets the counter.
constexpr u32 kMaxVerified = 256;

// One invocation a texel. Colours are whole numbers, so that nothing is rounded differently.
constexpr std::string_view kShader = R"(
struct Params { width: u32, height: u32, tilesWide: u32, byteOffset: u32 }
@group(0) @binding(0) var<storage, read> source: array<u32>;
@group(0) @binding(1) var target_level: texture_storage_2d<rgba8unorm, write>;
@group(0) @binding(2) var<uniform> params: Params;

fn byte_at(i: u32) -> u32 { return extractBits(source[i / 4], i % 4 * 8, 8); }

fn color_at(i: u32) -> u32 { return (byte_at(i) << 8) | byte_at(i + 1); }

fn expand(color: u32) -> vec3u {
  let red = color >> 11;
  let green = (color >> 5) & 63;
  let blue = color & 31;
  return vec3u((red << 3) | (red >> 2), (green << 2) | (green >> 4), (blue << 3) | (blue >> 2));
}

@compute @workgroup_size(8, 8)
fn cs_main(@builtin(global_invocation_id) id: vec3u) {
  let x = id.x;
  let y = id.y;
  if (x >= params.width || y >= params.height) { return; }
  let tile = (y >> 3) * params.tilesWide + (x >> 3);
  let block = params.byteOffset + tile * 32 + (((y >> 2) & 1) * 2 + ((x >> 2) & 1)) * 8;
  let first = color_at(block);
  let second = color_at(block + 2);
  let c1 = expand(first);
  let c2 = expand(second);
  let index = (byte_at(block + 4 + (y & 3)) >> (6 - 2 * (x & 3))) & 3;
  var color = vec4u(c1, 255);
  if (index == 1) {
    color = vec4u(c2, 255);
  } else if (index >= 2 && first > second) {
    let near = select(c2, c1, index == 2);
    let far = select(c1, c2, index == 2);
    color = vec4u((5 * near + 3 * far) >> vec3u(3), 255);
  } else if (index >= 2) {
    color = vec4u((c1 + c2) >> vec3u(1), select(0u, 255u, index == 2));
  }
  textureStore(target_level, vec2u(x, y), vec4f(color) / 255);
}
)";

// Copied byte for byte into the uniform buffer, so order and types must match the shader's struct.
// tilesWide counts tiles of 8x8 texels and 32 bytes, and byteOffset is where the level starts in
// the source. For texel (13, 6) with tilesWide 2 and byteOffset 0, the tile is 1 and the block
// within it 3, so the block starts at byte 32 + 24 = 56; its index is in byte 56 + 4 + 2 = 62,
// shifted right by 4.
struct Params {
  u32 width;
  u32 height;
  u32 tilesWide;
  u32 byteOffset;
};

// Sizes are in texels; Run turns them into workgroups.
struct MipDispatch {
  wgpu::BindGroup bindGroup;
  u32 width;
  u32 height;
};

// Constant between initialize and shutdown.
struct Decoder {
  wgpu::BindGroupLayout layout;
  std::shared_future<wgpu::ComputePipeline> pipeline;  // compiled by who first waits for it
};
NeverDestroyed<Decoder> s_decoder;

// Read once, during static initialization. Only the exact value "0" turns decoding off;
// set_enabled may override either result later.
std::atomic<bool> s_enabled{[] {
  const char* value = std::getenv("OXBARROW_OCHRE_GPU_CMPR_DECODE");
  return value == nullptr || std::string_view(value) != "0";
}()};

// ---- Verification

struct Verification {
  wgpu::Buffer readback;
  u32 width;
  u32 height;
  u32 bytesPerRow;
  u32 level;
  // Shared by all levels of a texture, and freed with the last check that refers to it.
  std::shared_ptr<const ConvertedTexture> expected;
  // In bytes: the levels lie back to back in the expected data, without row padding.
  u64 expectedOffset;
};
struct Verifications {
  std::mutex mutex;
  std::vector<Verification> waiting;  // under mutex
  u32 queued = 0;                     // decoding thread
  u32 checked = 0, mismatched = 0;    // encoding thread
};
NeverDestroyed<Verifications> s_verifications;

// Null means that this texture is not verified, which the closure in queue tests before it records
// any readback.
std::shared_ptr<const ConvertedTexture> DecodeForVerification(const TextureRef& texture,
                                                              ArrayRef<u8> data) {
  // Presence alone counts, so even the value "0" turns verification on. The variable is read at
  // the first call only.
  static const bool wanted = std::getenv("OXBARROW_OCHRE_CMPR_GPU_VERIFY") != nullptr;
  if (!wanted || s_verifications.value.queued >= kMaxVerified) return nullptr;
  ++s_verifications.value.queued;
  return std::make_shared<ConvertedTexture>(
      convert_texture(GX_TF_CMPR, texture.width, texture.height, texture.mipCount, data));
}

// Must be recorded after Run in the same encoder, so that the copies see the finished levels. Each
// level gets a buffer and a check of its own.
void EncodeReadback(const wgpu::CommandEncoder& encoder, const TextureRef& texture,
                    const std::shared_ptr<const ConvertedTexture>& expected) {
  u64 offset = 0;
  for (u32 level = 0; level < texture.mipCount; ++level) {
    Verification check{.width = mip_size(texture.width, level),
                       .height = mip_size(texture.height, level),
                       .level = level,
                       .expected = expected,
                       .expectedOffset = offset};
    offset += u64{check.width} * check.height * 4;
    // Copies from textures to buffers need rows of a multiple of 256 bytes: a width of 100 makes
    // 400 bytes, rounded up to 512.
    check.bytesPerRow = (check.width * 4 + 255) / 256 * 256;
    const wgpu::BufferDescriptor descriptor{
        .label = "CMPR verify readback",
        .usage = wgpu::BufferUsage::MapRead | wgpu::BufferUsage::CopyDst,
        .size = u64{check.bytesPerRow} * check.height};
    check.readback = webgpu::g_device.CreateBuffer(&descriptor);
    const wgpu::TexelCopyTextureInfo from{.texture = texture.texture, .mipLevel = level};
    const wgpu::TexelCopyBufferInfo to{
        .layout = {.bytesPerRow = check.bytesPerRow, .rowsPerImage = check.height},
        .buffer = check.readback};
    const wgpu::Extent3D extent{check.width, check.height, 1};
    encoder.CopyTextureToBuffer(&from, &to, &extent);
    // complete_verifications empties this list under the same mutex. The copy is only recorded at
    // this point, so the buffer holds no pixels yet.
    const std::lock_guard lock(s_verifications.value.mutex);
    s_verifications.value.waiting.push_back(std::move(check));
  }
}

void Compare(const Verification& check, const u8* pixels) {
  const u8* expected = check.expected->data.data() + check.expectedOffset;
  u32 different = 0, firstX = 0, firstY = 0;
  for (u32 y = 0; y < check.height; ++y) {
    // The expected texels are packed tightly and advance with the loop, also past equal ones,
    // while the readback address is computed from the padded row size.
    for (u32 x = 0; x < check.width; ++x, expected += 4) {
      if (std::memcmp(pixels + u64{y} * check.bytesPerRow + x * 4, expected, 4) == 0) continue;
      // The old value is tested, so only the first difference stores its position, while all of
      // them are counted.
      if (different++ == 0) {
        firstX = x;
        firstY = y;
      }
    }
  }
  Verifications& all = s_verifications.value;
  ++all.checked;
  if (different != 0) {
    ++all.mismatched;
    Log.report(OCHRE_LOG_WARNING, "[cmpr-gpu-verify] mip {} {}x{} mismatched texels={} first={},{}",
               check.level, check.width, check.height, different, firstX, firstY);
  }
  // Reports every mismatch, and otherwise the 1st, 33rd, 65th level and so on, to show that
  // checking goes on without filling the log.
  if (different != 0 || all.checked % 32 == 1) {
    Log.report(OCHRE_LOG_INFO, "[cmpr-gpu-verify] mip levels checked={} mismatched={}", all.checked,
               all.mismatched);
  }
}

// ----

wgpu::BindGroupLayout CreateLayout() {
  // The index doubles as the binding number, so the order here must follow the @binding numbers in
  // the shader and the entries in CreateGroup.
  wgpu::BindGroupLayoutEntry entries[3];
  for (u32 i = 0; i < 3; ++i) {
    entries[i].binding = i;
    entries[i].visibility = wgpu::ShaderStage::Compute;
  }
  entries[0].buffer.type = wgpu::BufferBindingType::ReadOnlyStorage;
  entries[1].storageTexture = {.access = wgpu::StorageTextureAccess::WriteOnly,
                               .format = wgpu::TextureFormat::RGBA8Unorm,
                               .viewDimension = wgpu::TextureViewDimension::e2D};
  // With a minimum size given, WebGPU checks the buffer's range when the bind group is made
  // instead of at each dispatch.
  entries[2].buffer = {.type = wgpu::BufferBindingType::Uniform, .minBindingSize = sizeof(Params)};
  const wgpu::BindGroupLayoutDescriptor descriptor{
      .label = "CMPR decode bind group layout", .entryCount = 3, .entries = entries};
  return webgpu::g_device.CreateBindGroupLayout(&descriptor);
}

// Takes the layout as an argument instead of reading s_decoder, since it runs at a time that the
// first waiter decides.
wgpu::ComputePipeline Compile(const wgpu::BindGroupLayout& layout) {
  wgpu::ShaderSourceWGSL wgsl;
  wgsl.code = kShader;
  const wgpu::ShaderModuleDescriptor module{.nextInChain = &wgsl, .label = "CMPR decode"};
  const wgpu::PipelineLayoutDescriptor pipelineLayout{.label = "CMPR decode pipeline layout",
                                                      .bindGroupLayoutCount = 1,
                                                      .bindGroupLayouts = &layout};
  const wgpu::ComputePipelineDescriptor descriptor{
      .label = "CMPR decode",
      .layout = webgpu::g_device.CreatePipelineLayout(&pipelineLayout),
      .compute = {.module = webgpu::g_device.CreateShaderModule(&module), .entryPoint = "cs_main"}};
  return webgpu::g_device.CreateComputePipeline(&descriptor);
}

// WriteBuffer needs the CopyDst usage and sizes in multiples of 4, which tiles of 32 bytes and
// slots of 256 satisfy. It takes its own copy of the bytes, so the caller's may go once this
// returns, and the write lands before any commands submitted later.
wgpu::Buffer CreateBuffer(std::string_view label, wgpu::BufferUsage usage, ArrayRef<u8> bytes) {
  const wgpu::BufferDescriptor descriptor{
      .label = label, .usage = usage | wgpu::BufferUsage::CopyDst, .size = bytes.size()};
  wgpu::Buffer buffer = webgpu::g_device.CreateBuffer(&descriptor);
  webgpu::g_queue.WriteBuffer(buffer, 0, bytes.data(), bytes.size());
  return buffer;
}

// A storage binding can show only a single mip level, hence a view for each. The source is bound
// whole, and byteOffset leads the shader to its level; the parameters of level 2, for example,
// start at byte 512. The group keeps both buffers alive after queue has dropped its own handles.
wgpu::BindGroup CreateGroup(const TextureRef& texture, u32 level, const wgpu::Buffer& source,
                            const wgpu::Buffer& params) {
  const wgpu::TextureViewDescriptor view{.label = "CMPR decode target",
                                         .format = wgpu::TextureFormat::RGBA8Unorm,
                                         .dimension = wgpu::TextureViewDimension::e2D,
                                         .baseMipLevel = level,
                                         .mipLevelCount = 1};
  const wgpu::BindGroupEntry entries[] = {
      {.binding = 0, .buffer = source},
      {.binding = 1, .textureView = texture.texture.CreateView(&view)},
      {.binding = 2, .buffer = params, .offset = level * kParamsStride, .size = sizeof(Params)},
  };
  const wgpu::BindGroupDescriptor descriptor{.label = "CMPR decode bind group",
                                             .layout = s_decoder.value.layout,
                                             .entryCount = std::size(entries),
                                             .entries = entries};
  return webgpu::g_device.CreateBindGroup(&descriptor);
}

void Run(const wgpu::CommandEncoder& encoder, const std::vector<MipDispatch>& levels) {
  const wgpu::ComputePassDescriptor descriptor{.label = "CMPR decode"};
  const wgpu::ComputePassEncoder pass = encoder.BeginComputePass(&descriptor);
  // Compiles here, on the encoding thread, if nobody has waited for the pipeline before.
  pass.SetPipeline(s_decoder.value.pipeline.get());
  for (const MipDispatch& level : levels) {
    pass.SetBindGroup(0, level.bindGroup);
    // Rounds up so that the edge is covered: a width of 20 needs 3 groups, and the shader returns
    // early for the 4 columns beyond it.
    pass.DispatchWorkgroups((level.width + kGroupSide - 1) / kGroupSide,
                            (level.height + kGroupSide - 1) / kGroupSide);
  }
  pass.End();
}

}  // namespace

void initialize() {
  Decoder& decoder = s_decoder.value;
  decoder.layout = CreateLayout();
  // Deferred, so nothing is compiled until someone waits. The shared future lets several threads
  // wait while only one compiles.
  decoder.pipeline = std::async(std::launch::deferred, [layout = decoder.layout] {
                       return Compile(layout);
                     }).share();
}

void prepare() {
  // Skipped while decoding is off; if it is switched on later, the first Run compiles unless
  // prepare is called again.
  if (enabled()) s_decoder.value.pipeline.wait();
}

// Leaves the pipeline future without a state, so neither prepare nor Run may wait on it until
// initialize has run again. Checks still waiting are dropped uncompared.
void shutdown() {
  s_decoder.value = {};
  const std::lock_guard lock(s_verifications.value.mutex);
  s_verifications.value.waiting.clear();
}

void set_enabled(bool enabled) { s_enabled = enabled; }
bool enabled() { return s_enabled && !webgpu::draws_in_software(); }

// The first loop lays out the parameters and adds up the bytes needed. For 16x16 texels with two
// levels, level 0 takes 4 tiles or 128 bytes, so level 1 has byteOffset 128 and the total is 160.
bool queue(const TexturePtr& texture, ArrayRef<u8> data) {
  std::vector<u8> params(texture->mipCount * kParamsStride);
  u64 size = 0;
  for (u32 level = 0; level < texture->mipCount; ++level) {
    const u32 width = mip_size(texture->width, level), height = mip_size(texture->height, level);
    const Params values{width, height, (width + 7) / 8, static_cast<u32>(size)};
    std::memcpy(&params[level * kParamsStride], &values, sizeof(values));
    size += level_bytes(*tile_layout(GX_TF_CMPR), width, height);
  }
  // Tested before any GPU object is made, so a refusal leaves nothing behind. It also keeps
  // data.first within bounds; surplus bytes are not uploaded.
  if (data.size() < size || !has_open_target()) return false;

  const wgpu::Buffer sourceBuffer =
      CreateBuffer("CMPR source", wgpu::BufferUsage::Storage, data.first(size));
  const wgpu::Buffer paramsBuffer = CreateBuffer("CMPR params", wgpu::BufferUsage::Uniform, params);
  std::vector<MipDispatch> levels;
  for (u32 level = 0; level < texture->mipCount; ++level) {
    levels.push_back({CreateGroup(*texture, level, sourceBuffer, paramsBuffer),
                      mip_size(texture->width, level), mip_size(texture->height, level)});
  }
  // The closure owns a reference to the texture until it is done. The expected image is decoded
  // now, while the captures are built, because data is only borrowed for this call.
  return queue_pass_preparation(
      [texture, levels = std::move(levels),
       expected = DecodeForVerification(*texture, data)](const wgpu::CommandEncoder& encoder) {
        Run(encoder, levels);
        if (expected) EncodeReadback(encoder, *texture, expected);
      });
}

void complete_verifications() {
  // In nanoseconds, so five seconds, and for each readback separately.
  constexpr u64 kTimeout = 5'000'000'000;
  std::vector<Verification> taken;
  {
    const std::lock_guard lock(s_verifications.value.mutex);
    // Takes the whole list at once, so the mutex is not held during waits that may last seconds.
    taken.swap(s_verifications.value.waiting);
  }
  for (const Verification& check : taken) {
    const auto mapped = std::make_shared<bool>(false);  // the call may come after the time-out
    const wgpu::Future future = check.readback.MapAsync(
        wgpu::MapMode::Read, 0, check.readback.GetSize(), wgpu::CallbackMode::WaitAnyOnly,
        [mapped](wgpu::MapAsyncStatus status, wgpu::StringView) {
          *mapped = status == wgpu::MapAsyncStatus::Success;
        });
    webgpu::g_instance.WaitAny(future, kTimeout);
    // A level that could not be mapped in time counts neither as checked nor as mismatched.
    if (!*mapped) {
      Log.report(OCHRE_LOG_WARNING, "[cmpr-gpu-verify] readback failed");
      continue;
    }
    // The mapped pointer lives as long as the buffer stays mapped, and taken holds the buffer
    // throughout Compare.
    Compare(check, static_cast<const u8*>(check.readback.GetConstMappedRange()));
  }
}

}  // namespace ochre::gfx::tex_cmpr_decode
