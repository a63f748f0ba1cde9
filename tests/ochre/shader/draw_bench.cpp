/*
 * Draws into a small offscreen target through the renderer's own path and hands colours and depths
 * back to a test. ResetState makes the device on first use and gives g_gxState a plain start,
 * which tests then change, also with AddAttribute and SetTexture. Render sends that state through
 * the registers, derives a pipeline config from it, stages and encodes the draw, and reads two
 * buffers back. State, textures and device are global, so draws run one after another, and what a
 * test sets stays until something overwrites it.
 */
#include "tests/ochre/shader/draw_bench.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>

#include "ochre/core/config.h"
#include "ochre/device/device.h"
#include "ochre/pass/encoding.h"
#include "ochre/pipeline/pipeline_registry.h"
#include "ochre/sampling/texture_bind.h"
#include "ochre/staging/gpu_objects.h"
#include "ochre/staging/staging_set.h"
#include "ochre/state/vertex_size.h"
#include "tests/ochre/shader/register_loads.h"

namespace ochre::test {
namespace {

// WaitAny takes the largest value as no time limit.
constexpr u64 kForever = ~u64{0};
// A row of 16 texels fills only 64 of these bytes; the other 192 are padding that ReadBack skips.
constexpr u32 kRowBytes = 256;  // what buffer copies ask for
constexpr wgpu::TextureFormat kColorFormat = wgpu::TextureFormat::RGBA8Unorm;
constexpr wgpu::TextureFormat kDepthFormat = wgpu::TextureFormat::Depth32Float;

// Makes instance, adapter and device in turn, waiting for each, because each is asked for through
// the one before.
wgpu::Device RequestDevice() {
  // The library's instance record is older than its header.
  const struct {
    // The fields must match the library's layout exactly, as the record is passed on by a cast.
    // Timed waits have to be on for WaitAny to accept a timeout other than zero.
    void* next;
    struct {
      void* next;
      u32 timedWaits;
      size_t waitCount;
    } features;
  } record{nullptr, {nullptr, 1, 64}};
  webgpu::g_instance = wgpu::Instance::Acquire(
      wgpuCreateInstance(reinterpret_cast<const WGPUInstanceDescriptor*>(&record)));

  wgpu::RequestAdapterOptions options;
  options.backendType = wgpu::BackendType::Vulkan;
  const auto adapterDone = webgpu::g_instance.RequestAdapter(
      &options, wgpu::CallbackMode::WaitAnyOnly,
      [](wgpu::RequestAdapterStatus, wgpu::Adapter adapter, wgpu::StringView) {
        // With WaitAnyOnly the callback runs inside the WaitAny below; until then g_adapter isn't
        // set.
        webgpu::g_adapter = std::move(adapter);
      });
  webgpu::g_instance.WaitAny(adapterDone, kForever);

  wgpu::Device device;
  wgpu::DeviceDescriptor descriptor;
  constexpr wgpu::FeatureName kTwoColors = wgpu::FeatureName::DualSourceBlending;
  // Asking for a feature that the adapter lacks would make the device request fail. With a count
  // of 0 the pointer isn't read.
  descriptor.requiredFeatureCount = webgpu::g_adapter.HasFeature(kTwoColors) ? 1 : 0;
  descriptor.requiredFeatures = &kTwoColors;
  descriptor.SetUncapturedErrorCallback(
      [](const wgpu::Device&, wgpu::ErrorType, wgpu::StringView message) {
        // The failure isn't fatal: the draw runs to its end, and a test that wants to stop there
        // asks HasFailure.
        ADD_FAILURE() << std::string_view(message);
      });
  const auto deviceDone =
      webgpu::g_adapter.RequestDevice(&descriptor, wgpu::CallbackMode::WaitAnyOnly,
                                      [&device](wgpu::RequestDeviceStatus, wgpu::Device made,
                                                wgpu::StringView) { device = std::move(made); });
  webgpu::g_instance.WaitAny(deviceDone, kForever);
  return device;
}

wgpu::Texture CreateTarget(wgpu::TextureFormat format) {
  wgpu::TextureDescriptor descriptor;
  descriptor.size = {kTargetSize, kTargetSize, 1};
  descriptor.format = format;
  descriptor.usage = wgpu::TextureUsage::RenderAttachment | wgpu::TextureUsage::CopySrc;
  return webgpu::g_device.CreateTexture(&descriptor);
}

wgpu::Buffer CreateReadback() {
  wgpu::BufferDescriptor descriptor;
  descriptor.size = kRowBytes * kTargetSize;
  // A buffer that can be mapped for reading may otherwise only be a copy target, so the pixels
  // reach it by a copy from the render target.
  descriptor.usage = wgpu::BufferUsage::MapRead | wgpu::BufferUsage::CopyDst;
  return webgpu::g_device.CreateBuffer(&descriptor);
}

// The device and what every draw needs, made once a program.
struct Bench {
  wgpu::Texture color, depth;
  wgpu::Buffer colorBytes, depthBytes;

  Bench() {
    g_config.logLevel = OCHRE_LOG_WARNING;
    webgpu::g_device = RequestDevice();
    webgpu::g_queue = webgpu::g_device.GetQueue();
    webgpu::g_backendType = wgpu::BackendType::Vulkan;
    // A pipeline must have the formats of the attachments it draws into, so these are the ones
    // that the targets below are made with.
    webgpu::g_graphicsConfig.surfaceConfiguration.format = kColorFormat;
    webgpu::g_graphicsConfig.depthFormat = kDepthFormat;
    gfx::g_stagingCapacities = {1 << 20, 1 << 20, 1 << 16, 1 << 20};
    gfx::create_staging();
    gfx::create_shared_objects();
    gx::initialize();
    color = CreateTarget(kColorFormat);
    depth = CreateTarget(kDepthFormat);
    colorBytes = CreateReadback();
    depthBytes = CreateReadback();
  }
};

Bench& TheBench() {
  static Bench& bench = *new Bench;  // the device outlives main
  return bench;
}

// Waits for the copy and packs the rows: row 1 comes from byte 256 and goes to texel 16. Texel
// must be four bytes, as in both target formats.
template <class Texel>
void ReadBack(const wgpu::Buffer& buffer, std::array<Texel, kTargetSize * kTargetSize>& texels) {
  const auto mapped =
      buffer.MapAsync(wgpu::MapMode::Read, 0, wgpu::kWholeMapSize, wgpu::CallbackMode::WaitAnyOnly,
                      [](wgpu::MapAsyncStatus status, wgpu::StringView) {
                        EXPECT_EQ(status, wgpu::MapAsyncStatus::Success);
                      });
  webgpu::g_instance.WaitAny(mapped, kForever);
  const u8* bytes = static_cast<const u8*>(buffer.GetConstMappedRange());
  for (u32 y = 0; y < kTargetSize; ++y)
    std::memcpy(&texels[y * kTargetSize], bytes + y * kRowBytes, sizeof(Texel) * kTargetSize);
  // A mapped buffer can't be used in a submit, so the next draw needs it unmapped; `bytes` is
  // invalid from here on.
  buffer.Unmap();
}

// Lines and points are drawn as one quad an instance. Four vertices make 2 separate lines, 3 lines
// of a strip or 4 points. A strip needs at least one vertex, or the count wraps.
u32 InstanceCount(GXPrimitive primitive, u32 count) {
  switch (primitive) {
    case GX_LINES: return count / 2;
    case GX_LINESTRIP: return count - 1;
    case GX_POINTS: return count;
    default: return 1;
  }
}

// What the recorder does with one draw.
gx::DrawData Record(const Draw& draw, const gx::PipelineConfig& config) {
  const gx::ShaderInfo info = gx::build_shader_info(config.shaderConfig);
  gx::DrawData data;
  data.vertRange = gfx::push_verts(draw.vertices.data(), draw.vertices.size());
  // Both make two triangles of four corners, but the corners are numbered differently: round the
  // quad as 0, 1, 2, 3 here, and as 0, 1, 3, 2 for expanded lines and points. Of a filled shape
  // only the first four vertices are drawn.
  constexpr u16 kQuad[] = {0, 1, 2, 2, 3, 0};
  constexpr u16 kExpanded[] = {0, 1, 3, 3, 2, 0};
  // GX numbers lines, line strips and points after all filled shapes.
  data.expanded = draw.primitive >= GX_LINES;
  data.idxRange = gfx::push_indices(reinterpret_cast<const u8*>(data.expanded ? kExpanded : kQuad),
                                    sizeof(kQuad));
  data.indexCount = std::size(kQuad);
  data.instanceCount = InstanceCount(draw.primitive, draw.count);
  gx::BindGroupRanges ranges;
  ranges.arrayRanges.fill(gfx::push_storage(draw.array.data(), draw.array.size()));
  data.textureBindGroup = gx::build_bind_groups(info);
  // Needs the offsets of the vertices and the array, so both are pushed before it.
  data.uniform = gx::build_uniform(info, data.vertRange.offset, ranges, {});
  // The config only says whether the alpha is replaced, -1 meaning no; the value comes from the
  // live state.
  data.dstAlpha = config.dstAlpha == -1 ? -1 : gx::g_gxState.dstAlpha;
  // The function holds `config` by reference, which is fine only because pipelines are compiled
  // before Render returns.
  data.pipeline = gfx::find_pipeline(gfx::ShaderType::GX, config,
                                     [&config] { return gx::create_pipeline(config); });
  return data;
}

void Encode(Bench& bench, const gx::DrawData& data, Rgba background) {
  const wgpu::CommandEncoder encoder = webgpu::g_device.CreateCommandEncoder();
  wgpu::RenderPassColorAttachment color;
  color.view = bench.color.CreateView();
  color.loadOp = wgpu::LoadOp::Clear;
  color.storeOp = wgpu::StoreOp::Store;
  color.clearValue = {background.r / 255.0, background.g / 255.0, background.b / 255.0,
                      background.a / 255.0};
  wgpu::RenderPassDepthStencilAttachment depth;
  depth.view = bench.depth.CreateView();
  depth.depthLoadOp = wgpu::LoadOp::Clear;
  depth.depthStoreOp = wgpu::StoreOp::Store;
  // Depth is stored as 1 minus the game's, so 0 is the farthest.
  depth.depthClearValue = 0;
  wgpu::RenderPassDescriptor descriptor;
  descriptor.colorAttachmentCount = 1;
  descriptor.colorAttachments = &color;
  descriptor.depthStencilAttachment = &depth;
  const wgpu::RenderPassEncoder pass = encoder.BeginRenderPass(&descriptor);
  pass.SetBindGroup(0, gfx::g_staticBindGroup);
  pass.SetBindGroup(2, gx::g_emptyTextureBindGroup);
  gx::DrawEncodeState state;
  gx::render(data, pass, state, true);
  // Copies aren't allowed inside a pass. Recorded after it in the same commands, they see the
  // finished picture.
  pass.End();

  const auto copy = [&](const wgpu::Texture& texture, const wgpu::Buffer& buffer) {
    wgpu::TexelCopyTextureInfo source;
    source.texture = texture;
    wgpu::TexelCopyBufferInfo target;
    target.buffer = buffer;
    target.layout.bytesPerRow = kRowBytes;
    target.layout.rowsPerImage = kTargetSize;
    const wgpu::Extent3D size{kTargetSize, kTargetSize, 1};
    encoder.CopyTextureToBuffer(&source, &target, &size);
  };
  copy(bench.color, bench.colorBytes);
  copy(bench.depth, bench.depthBytes);
  const wgpu::CommandBuffer commands = encoder.Finish();
  webgpu::g_queue.Submit(1, &commands);
}

}  // namespace

void ResetState() {
  // Comes first so that the device exists for a SetTexture that follows.
  TheBench();
  gx::g_gxState = gx::GXState();
  gx::GXState& state = gx::g_gxState;
  constexpr gx::Matrix3x4 kIdentity{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}};
  for (gx::PnMtx& matrix : state.pnMtx) matrix = {kIdentity, kIdentity};
  state.proj = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
  state.projType = GX_ORTHOGRAPHIC;
  state.logicalViewport = state.renderViewport = {0, 0, kTargetSize, kTargetSize, 0, 1};
  state.cullMode = GX_CULL_NONE;
  state.pixelFormat = GX_PF_RGBA6_Z24;
  state.dstAlpha = -1;
  state.numTevStages = 1;
  AddAttribute(GX_VA_POS, GX_POS_XYZ, GX_F32);
}

// Writes vertex format 0, the one Render draws with. `frac` is the number of fraction bits in
// integer components.
void AddAttribute(GXAttr attr, GXCompCnt count, GXCompType type, GXAttrType how, u8 frac) {
  gx::g_gxState.vtxDesc[attr] = how;
  gx::g_gxState.vtxFmts[0][attr] = {count, type, frac};
}

void SetTexture(u32 map, u32 width, u32 height, std::span<const Rgba> texels) {
  wgpu::TextureDescriptor descriptor;
  descriptor.size = {width, height, 1};
  descriptor.format = wgpu::TextureFormat::RGBA8Unorm;
  descriptor.usage = wgpu::TextureUsage::TextureBinding | wgpu::TextureUsage::CopyDst;
  const wgpu::Texture texture = webgpu::g_device.CreateTexture(&descriptor);
  wgpu::TexelCopyTextureInfo target;
  target.texture = texture;
  wgpu::TexelCopyBufferLayout layout;
  // Unlike a buffer copy, WriteTexture takes rows of any length, so the texels are passed without
  // padding. There must be width * height of them.
  layout.bytesPerRow = width * sizeof(Rgba);
  layout.rowsPerImage = height;
  webgpu::g_queue.WriteTexture(&target, texels.data(), texels.size_bytes(), &layout,
                               &descriptor.size);

  gfx::TextureBind& bind = gfx::g_boundTextures[map];
  bind.texture =
      std::make_shared<gfx::TextureRef>(texture, texture.CreateView(), nullptr, width, height,
                                        descriptor.format, 1, gfx::kHostTextureFormat);
  bind.texObj = {};
  bind.texObj.width = width;
  bind.texObj.height = height;
  // The wrap modes take two bits each, S at bit 0 and T at bit 2. The filter bits above stay 0,
  // which is nearest.
  bind.texObj.mode0 = GX_REPEAT | GX_REPEAT << 2;
}

Picture Render(const Draw& draw) {
  Bench& bench = TheBench();
  LoadThroughRegisters();
  gx::PipelineConfig config;
  gx::populate_pipeline_config(config, draw.primitive, GX_VTXFMT0);
  // Catches vertex bytes that don't match the attributes: with a position alone, four vertices
  // take 4 * 12 = 48 bytes.
  EXPECT_EQ(draw.vertices.size(), draw.count * gx::vertex_size(GX_VTXFMT0));

  gfx::begin_staging_batch();
  gfx::begin_pipeline_frame();  // without workers: compile at once
  const gx::DrawData data = Record(draw, config);
  // After the last push in Record and before Encode submits the commands that read the data.
  gfx::open_staging().Upload();
  Encode(bench, data, draw.background);
  gfx::end_pipeline_frame();

  Picture picture;
  ReadBack(bench.colorBytes, picture.color);
  ReadBack(bench.depthBytes, picture.depth);
  return picture;
}

}  // namespace ochre::test
