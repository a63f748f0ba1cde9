/*
 * Packs the uniform values of one draw into mapped staging memory. build_uniform maps the bytes
 * and lets VisitUniformMembers name the members one after another; PutMember works each out,
 * mostly from g_gxState, and hands it to a BlockWriter that only moves forward, so the order of
 * the visits alone decides where a member lies. The same walk notes where the projection and the
 * matrix groups begin, and a draw with an identity is recorded with those offsets for frame
 * interpolation once the block is full.
 */
#include "ochre/shader/uniform_block.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <utility>

#include "ochre/core/gx_trace.h"
#include "ochre/core/producer_profile.h"
#include "ochre/sampling/texture_bind.h"
#include "ochre/staging/staging.h"
#include "ochre/state/key_queries.h"
#include "ochre/state/uniform_members.h"
#include "ochre/texture/texture_object.h"

namespace ochre::gx {

bool enableLodBias = true;

namespace {

using Vec4i = std::array<s32, 4>;

// Fills the mapped bytes from front to back.
class BlockWriter {
 public:
  explicit BlockWriter(std::span<u8> bytes) : size_(bytes.size()), rest_(bytes) {}

  u32 Position() const { return static_cast<u32>(size_ - rest_.size()); }

  template <class T>
  void Put(const T& value) {
    // Nothing here aligns the offset, so each type must bring the padding that the shader's layout
    // expects. The size is tested before the copy, so that nothing is written past the mapping.
    static_assert(std::is_trivially_copyable_v<T>);
    if (sizeof(T) > rest_.size()) Log.fatal("uniform block overrun");
    std::memcpy(rest_.data(), &value, sizeof(T));
    rest_ = rest_.subspan(sizeof(T));
  }

 private:
  size_t size_;
  std::span<u8> rest_;
};

// Mirrors the start of the shader's block, 80 bytes. The fields before the padding take 24 bytes,
// and its 8 bring arrayStart to offset 32, a multiple of 16, since the shader reads it as rows of
// four.
struct Header {
  u32 vertexOffset;
  u32 currentMatrix;
  std::array<f32, 2> renderSize;
  std::array<f32, 2> logicalSize;
  std::array<u32, 2> padding;
  std::array<u32, 12> arrayStart;
};
static_assert(sizeof(Header) == kUniformHeaderSize);

Header MakeHeader(const ShaderInfo& info, u32 vertexOffset, const BindGroupRanges& ranges) {
  const GXState& state = g_gxState;
  Header header{vertexOffset,
                info.indexedMtx ? state.currentPnMtx : 0,
                {state.renderViewport.width, state.renderViewport.height},
                {state.logicalViewport.width, state.logicalViewport.height},
                {},
                {}};
  for (u32 i = 0; i < header.arrayStart.size(); ++i)
    header.arrayStart[i] = ranges.arrayRanges[i].offset;
  return header;
}

f32 TexOffset(u32 index) {
  constexpr f32 kOffsets[] = {0, 1 / 16.f, 1 / 8.f, 1 / 4.f, 1 / 2.f, 1};
  if (index < std::size(kOffsets)) return kOffsets[index];
  static bool reported = false;
  if (!std::exchange(reported, true)) {
    Log.report(OCHRE_LOG_WARNING, "tex offset {} outside the GX enum; using 1.0 like the hardware",
               index);
  }
  return 1;
}

struct LineBlock {
  f32 width;
  f32 aspectY;
  f32 texOffset;
  u32 texCoordMask;
};

LineBlock MakeLineBlock(bool points) {
  const GXState& state = g_gxState;
  // Lines keep their size in the low byte and points in the next one: 0x0C06 is a line of 1 pixel
  // and a point of 2.
  const u32 size = (points ? state.lineSize >> 8 : state.lineSize) & 0xFF;  // in sixths of a pixel
  LineBlock block{static_cast<f32>(size) / 6, !points && state.lineHalfAspect ? 0.5f : 1.f,
                  TexOffset(points ? state.pointTexOffset : state.lineTexOffset), 0};
  for (u32 n = 0; n < kMaxTexGens; ++n) {
    const TexCoordScale& scale = state.texCoordScales[n];
    if ((points ? scale.pointOffset : scale.lineOffset) != 0) block.texCoordMask |= 1u << n;
  }
  return block;
}

// The render target keeps 1 - depth. A viewport with near behind far turns that around again.
Matrix4x4 AdjustedProjection() {
  const GXState& state = g_gxState;
  Matrix4x4 proj = state.proj;
  const bool swapped = state.renderViewport.znear > state.renderViewport.zfar;
  // Console clip z runs from -w at the near plane to 0 at the far one. Negated, near becomes 1 and
  // far 0 after the division by w; with the w row added instead, near becomes 0 and far 1.
  for (u32 i = 0; i < 4; ++i) proj[2][i] = swapped ? proj[2][i] + proj[3][i] : -proj[2][i];
  return proj;
}

// Ids 0 to 9 are position matrices and 10 to 19 texture matrices, so id 12 is texMtxs[2].
// kCurrentMatrix is resolved against the live state and clamped to the last of the twenty.
const Matrix3x4& PositionMatrix(u8 id) {
  const u32 slot = id == kCurrentMatrix ? std::min<u32>(g_gxState.currentPnMtx, 19) : id;
  return slot < 10 ? g_gxState.pnMtx[slot].pos : g_gxState.texMtxs[slot - 10];
}
// Ids from 10 on have no normal matrix, so a current matrix of 12 falls back to that of 9.
const Matrix3x4& NormalMatrix(u8 id) {
  return g_gxState.pnMtx[id == kCurrentMatrix ? std::min<u32>(g_gxState.currentPnMtx, 9) : id].nrm;
}

// As the uniform block wants them; most draws share the lights of the one before.
const std::array<Light, 8>& ShaderLights() {
  // Whoever changes a light must also change lightsEpoch, or draws keep the old copy. The statics
  // have no lock, so calls must stay on one thread at a time.
  static std::array<Light, 8> prepared;
  static u32 epoch = 0;
  if (epoch != g_gxState.lightsEpoch) {
    std::ranges::transform(g_gxState.lights, prepared.begin(), prepare_shader_light);
    epoch = g_gxState.lightsEpoch;
  }
  return prepared;
}

Vec4 ChannelColor(u32 index) {
  const ChannelColorIndex color = SplitChannelColor(index);
  const ColorChannelState& channel =
      g_gxState.colorChannelState[color.channel + (color.alpha ? 2 : 0)];
  return color.material ? channel.matColor : channel.ambColor;
}

// The selectors come from the live state: the key has none, so that draws that differ only in them
// share a pipeline.
Vec4 StageKonst(u32 index) {
  const TevStage& stage = g_gxState.tevStages[index];
  const auto& colors = g_gxState.kcolors;
  const auto eighths = [](u32 selector) { return static_cast<f32>(8 - selector) / 8; };
  Vec4 value{};
  if (const u32 c = stage.kcSel; c <= GX_TEV_KCSEL_1_8) {
    value.fill(eighths(c));
  } else if (c >= GX_TEV_KCSEL_K0_R && c <= GX_TEV_KCSEL_K3_A) {
    // These selectors are grouped by component, four registers each: K2_G is 6 behind K0_R, so 6 /
    // 4 = 1 picks green and the low two bits pick register 2.
    value.fill(colors[c & 3][(c - GX_TEV_KCSEL_K0_R) / 4]);
  } else if (c >= GX_TEV_KCSEL_K0 && c <= GX_TEV_KCSEL_K3) {
    value = colors[c & 3];
  }
  // Alpha has a selector of its own and comes last, as the colour branches above write all four
  // components. A selector that matches nothing gives 0, for colour as for alpha.
  const u32 a = stage.kaSel;
  value[3] = a <= GX_TEV_KASEL_1_8 ? eighths(a)
             : a >= GX_TEV_KASEL_K0_R && a <= GX_TEV_KASEL_K3_A
                 ? colors[a & 3][(a - GX_TEV_KASEL_K0_R) / 4]
                 : 0;
  return value;
}

struct FogBlock {
  Vec4 color;
  f32 a, b, c, bShift;
  Vec4 rangeBase;
  std::array<f32, 12> rangeK;
};

FogBlock MakeFog() {
  const GXState& state = g_gxState;
  const FogState& fog = state.fog;
  FogBlock block{fog.color, std::bit_cast<f32>(fog.aBits), static_cast<f32>(fog.bMagnitude),
                 fog.c,     static_cast<f32>(fog.bShift),  {0, 1, 0, 0},
                 {}};
  // Bit 10 switches the range adjustment on, and the low ten bits hold the centre plus 342. The
  // centre is scaled so that the viewport spans -1 to 1: 662 gives 320, the middle of a viewport
  // 640 wide, hence 0. A viewport scale of 0 takes width 1 to avoid a division by zero.
  if (const u32 base = state.fogRange[0]; base & 1 << 10) {
    const f32 scale = std::abs(state.xfViewport[0]);
    const f32 width = scale > 0 ? 2 * scale : 1;
    const s32 centre = static_cast<s32>(base & 0x3FF) - 342;
    block.rangeBase = {static_cast<f32>(centre) * 2 / width - 1, width, 0, 0};
  }
  for (u32 i = 0; i < block.rangeK.size(); ++i) {
    const u32 k = std::min(i, 9u);  // the last repeats, for the shader's blend beyond it
    const u32 word = state.fogRange[1 + k / 2];
    // Each word holds two 12-bit entries, the even one in the upper bits, in units of 1/64. Entry
    // 3 is the lower half of fogRange[2], and a raw 64 becomes 1.0.
    block.rangeK[i] = static_cast<f32>((k & 1 ? word : word >> 12) & 0xFFF) / 64;
  }
  return block;
}

std::array<Vec4i, 6> MakeIndMatrices() {
  std::array<Vec4i, 6> block{};
  for (u32 n = 0; n < 3; ++n) {
    const IndTexMtx& matrix = g_gxState.indTexMtxs[n];
    const auto entry = [&](u32 row, u32 column) {
      return static_cast<s32>(std::round(matrix.mtx[row][column] * 1024));
    };
    // Columns: the shader multiplies each by one component of the indirect texel.
    block[2 * n] = {entry(0, 0), entry(1, 0), entry(0, 1), entry(1, 1)};
    block[2 * n + 1] = {entry(0, 2), entry(1, 2), -matrix.scaleExp, 0};
  }
  return block;
}

Vec4 TexCoordScaleOf(u32 n) {
  const TexCoordScale& scale = g_gxState.texCoordScales[n];
  return {scale.sizeS + 1.f, scale.sizeT + 1.f, scale.biasS ? 1.f : 0.f, scale.biasT ? 1.f : 0.f};
}

// At a higher resolution the GPU picks finer levels than the game saw. That is welcome, except
// where the levels are different images.
f32 RenderScaleBias(const gfx::TextureBind& bind) {
  if (!enableLodBias || !bind.texture || !bind.texture->hasArbitraryMips) return 0;
  const webgpu::Viewport& render = g_gxState.renderViewport;
  const webgpu::Viewport& logical = g_gxState.logicalViewport;
  // The lower bound of 1 avoids dividing by an empty viewport, and the smaller ratio wins.
  // 1280x960 over 640x480 gives 2, so the bias is +1 and takes back the one level that the larger
  // picture gained.
  const f32 scale = std::min(render.width / std::max(logical.width, 1.f),
                             render.height / std::max(logical.height, 1.f));
  return scale > 0 ? std::log2(scale) : 0;
}

Vec4 TexSizeBias(u32 map) {
  const gfx::TextureBind& bind = gfx::g_boundTextures[map];
  const GXTexObj_& object = bind.texObj;
  // The object's own bias is a signed byte in 1/32 of a level. The cast to s8 restores the sign:
  // 0xF0 is -16, so -0.5, where unsigned it would be 7.5.
  const f32 bias = static_cast<f32>(static_cast<s8>(object.mode0 >> 9 & 0xFF)) / 32;
  return {static_cast<f32>(gfx::width_of(object)), static_cast<f32>(gfx::height_of(object)),
          bias + RenderScaleBias(bind), 0};
}

// Each case has to write exactly the bytes the shader declares for its member. One too short, or a
// new member without a case, moves all later members off their places.
void PutMember(BlockWriter& out, UniformMember member, u32 index, const ShaderInfo& info,
               const Header& header) {
  const GXState& state = g_gxState;
  switch (member) {
    case UniformMember::Header: return out.Put(header);
    case UniformMember::LineBlock: return out.Put(MakeLineBlock(PrimitiveClass(info) == 3));
    case UniformMember::Projection: return out.Put(AdjustedProjection());
    case UniformMember::PosMatrices:
      for (u32 i = 0; i < info.posMtxCount; ++i) out.Put(PositionMatrix(info.posMtxList[i]));
      return;
    case UniformMember::NrmMatrices:
      for (u32 i = 0; i < info.nrmMtxCount; ++i) out.Put(NormalMatrix(info.nrmMtxList[i]));
      return;
    case UniformMember::TevRegister: return out.Put(state.colorRegs[index]);
    case UniformMember::Lights: return out.Put(ShaderLights());
    case UniformMember::LightMasks:
      for (const ColorChannelState& channel : state.colorChannelState)
        out.Put(static_cast<u32>(channel.lightMask));
      return;
    case UniformMember::ChannelColor: return out.Put(ChannelColor(index));
    case UniformMember::StageKonst: return out.Put(StageKonst(index));
    case UniformMember::PostMatrices: return out.Put(state.ptTexMtxs);
    case UniformMember::Fog: return out.Put(MakeFog());
    case UniformMember::IndMatrices: return out.Put(MakeIndMatrices());
    case UniformMember::TexCoordScale: return out.Put(TexCoordScaleOf(index));
    case UniformMember::TexSizeBias: return out.Put(TexSizeBias(index));
    case UniformMember::DstAlpha:
      return out.Put(Vec4{static_cast<f32>(state.dstAlpha & 0xFF) / 255, 0, 0, 0});
  }
}

// Full-screen pictures only.
void TraceProjection(u32 vertexOffset, u32 uniformSize) {
  static u32 lines = 0;
  if (lines >= 8 || g_gxState.numTexGens == 0 || gfx::width_of(g_gxState.loadedTexObjs[0]) != 640)
    return;
  ++lines;
  const Matrix4x4 proj = AdjustedProjection();
  Log.report(OCHRE_LOG_INFO,
             "[kelvane-uniform-proj] vtxstart={} current={} size={} rows={};{};{};{}", vertexOffset,
             std::min(g_gxState.currentPnMtx, 19u), uniformSize, fmt::join(proj[0], ","),
             fmt::join(proj[1], ","), fmt::join(proj[2], ","), fmt::join(proj[3], ","));
}

f32 FiniteUnit(f64 value) {
  if (std::isnan(value)) return 0;
  return std::isinf(value) ? std::copysign(1.f, static_cast<f32>(value)) : static_cast<f32>(value);
}

}  // namespace

Light prepare_shader_light(Light light) {
  constexpr f32 kSmallest = 1e-5f;
  const auto small = [](f32 value) { return std::abs(value) < kSmallest; };
  // One large enough term leaves all three as they are. Only when all are tiny is the first
  // raised, so {0, 0, 0} becomes {1e-5, 0, 0}.
  if (small(light.distAtt[0]) && small(light.distAtt[1]) && small(light.distAtt[2]))
    light.distAtt[0] = kSmallest;

  const f64 x = light.dir[0], y = light.dir[1], z = light.dir[2];
  const f64 squared = x * x + y * y + z * z;
  // A NaN fails the comparison and an infinite length has the inverse 0, so both end as a zero
  // direction, like a zero vector. The tests for 0 below keep infinity times 0, a NaN, out of the
  // result.
  const f64 inverse = squared > 0 ? 1 / std::sqrt(squared) : 0;
  light.dir[0] = inverse == 0 ? 0 : FiniteUnit(x * inverse);
  light.dir[1] = inverse == 0 ? 0 : FiniteUnit(y * inverse);
  light.dir[2] = inverse == 0 ? 0 : FiniteUnit(z * inverse);
  return light;
}

UniformBuildResult build_uniform(const ShaderInfo& info, u32 vertexOffset,
                                 const BindGroupRanges& ranges,
                                 const std::optional<InterpolatedDraw>& interpolated) {
  const producer_profile::Scope scope(producer_profile::Stage::Uniform);
  const auto [bytes, range] = gfx::map_uniform(info.uniformSize);
  BlockWriter out(bytes);
  const Header header = MakeHeader(info, vertexOffset, ranges);
  InterpolatedUniformLayout layout{
      .block = bytes,
      .slot = info.indexedMtx ? std::min(g_gxState.currentPnMtx, 9u) : 0,
      .indexed = (info.vtxAttrsUsed >> GX_VA_PNMTXIDX & 1) != 0,
      .projecting = info.projectingMtxs};
  VisitUniformMembers(info, std::span<const ColorChannelConfig, 4>(g_gxState.colorChannelConfig),
                      [&](UniformMember member, u32 index) {
                        // Read before PutMember runs, as afterwards the position would be the
                        // member's end.
                        if (member == UniformMember::Projection) layout.projection = out.Position();
                        if (member == UniformMember::PosMatrices) layout.positions = out.Position();
                        if (member == UniformMember::NrmMatrices) layout.normals = out.Position();
                        if (member == UniformMember::PostMatrices)
                          layout.postMatrices = out.Position();
                        PutMember(out, member, index, info, header);
                      });
  if (traces_gx()) TraceProjection(vertexOffset, info.uniformSize);
  g_gxState.stateDirty = false;
  UniformBuildResult result{range, {}};
  // Recording comes after the walk, because the layout refers to the mapped bytes and needs the
  // offsets noted on the way.
  if (interpolated) {
    result.interpolated =
        record_interpolation_draw(interpolated->identity, interpolated->matrixMask, layout);
  }
  return result;
}

}  // namespace ochre::gx
