// The combiner against a model in integers, on random stages.
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>

#include "tests/ochre/shader/draw_bench.h"

namespace ochre::test {
namespace {

using gx::g_gxState;
using Int4 = std::array<s32, 4>;  // in 1/255

// Renders random TEV stages on a quad and compares each pixel, bit for bit, with Model, which runs
// the same stages in integers. The test writes its random choices to g_gxState and keeps the raw
// integers in PixelInputs. Model reads stages, swap tables and konst colours from the state and
// the rest from PixelInputs, and its registers carry results from stage to stage. With the seed
// fixed, a failing round comes back on the next run.
std::mt19937 g_random(20);
u32 Random(u32 count) { return g_random() % count; }

struct PixelInputs {
  std::array<Int4, 4> registers;
  Int4 texel, rasterised;
};

s32 Wrap(s32 value) { return value & 0xFF; }

struct Arguments {
  s32 a, b, c, d;
};

s32 Blend(const gx::TevOp& op, const Arguments& in) {
  constexpr s32 kBias[] = {0, 128, -128};
  const bool sub = op.op == GX_TEV_SUB;
  const s32 shift = op.scale == GX_CS_SCALE_2 ? 1 : op.scale == GX_CS_SCALE_4 ? 2 : 0;
  const s32 c = in.c + (in.c >> 7);
  s32 lerp = (in.a * 256 + (in.b - in.a) * c) * (1 << shift);
  // With 127 for a subtraction, halves round upwards in the result either way: a product of 128
  // adds 1, but subtracts 255 >> 8 = 0. Halving has no rounding term and drops its last bit at the
  // end.
  if (op.scale != GX_CS_DIVIDE_2) lerp += sub ? 127 : 128;
  const s32 d = (in.d + kBias[op.bias]) * (1 << shift);
  const s32 result = sub ? d - (lerp >> 8) : d + (lerp >> 8);
  return op.scale == GX_CS_DIVIDE_2 ? result >> 1 : result;
}

// Components [0, count) form one number, the last one highest.
s32 Packed(const Int4& value, u32 count) {
  // Bytes 0x12 and 0x34 with a count of 2 give 0x3412. Callers pass at most three bytes, so the
  // number stays positive.
  s32 packed = 0;
  for (u32 i = count; i-- > 0;) packed = packed << 8 | Wrap(value[i]);
  return packed;
}

s32 Clamp(const gx::TevOp& op, s32 value) {
  return op.clamp ? std::clamp(value, 0, 255) : std::clamp(value, -1024, 1023);
}

// Channel 3 is alpha; `a` and `b` are whole colours for the comparisons.
s32 Combine(const gx::TevOp& op, const Arguments& in, const Int4& a, const Int4& b) {
  // Only d keeps its full range: 256 counts as 0 in a, b or c, but as 256 in d.
  if (op.op < GX_TEV_COMP_R8_GT)
    return Clamp(op, Blend(op, {Wrap(in.a), Wrap(in.b), Wrap(in.c), in.d}));
  // Comparisons come in pairs, > before ==, of growing width: the first pair compares red, the
  // second green and red together, the third all three colours as one number.
  const u32 width = (op.op - GX_TEV_COMP_R8_GT) / 2 + 1;  // the last pair compares single channels
  const s32 left = width < 4 ? Packed(a, width) : Wrap(in.a);
  const s32 right = width < 4 ? Packed(b, width) : Wrap(in.b);
  const bool passes = op.op & 1 ? left == right : left > right;
  return Clamp(op, (passes ? Wrap(in.c) : 0) + in.d);
}

Int4 Swapped(const Int4& value, const gx::TevSwap& swap) {
  return {value[swap.red], value[swap.green], value[swap.blue], value[swap.alpha]};
}

// Keeps a reference to the inputs, which must outlive it, and its own copy of the registers. Run
// overwrites that copy, so each pixel needs a new Model.
class Model {
 public:
  explicit Model(const PixelInputs& inputs) : in_(inputs), registers_(inputs.registers) {}

  Rgba Run() {
    for (u32 i = 0; i < g_gxState.numTevStages; ++i) RunStage(g_gxState.tevStages[i]);
    // The result is whatever the last stage wrote, colour and alpha perhaps in different
    // registers. Only the low byte counts, so 256 comes out as 0 and -1 as 255.
    const gx::TevStage& last = g_gxState.tevStages[g_gxState.numTevStages - 1];
    const Int4& color = registers_[last.colorOp.outReg];
    const auto byte = [](s32 value) { return static_cast<u8>(Wrap(value)); };
    return {byte(color[0]), byte(color[1]), byte(color[2]),
            byte(registers_[last.alphaOp.outReg][3])};
  }

 private:
  static Int4 Same(s32 value) { return {value, value, value, value}; }

  // Covers just the selections RandomStage makes: whole colours, and single channels for alpha.
  // GX_TEV_KASEL_K0_R + 6 is register 6 & 3 = 2 and channel 6 / 4 = 1, the green of the third
  // konst colour.
  Int4 Konst(const gx::TevStage& stage) const {
    const auto byte = [](f32 value) { return static_cast<s32>(std::lround(value * 255)); };
    Int4 value{};
    for (u32 i = 0; i < 3; ++i) value[i] = byte(g_gxState.kcolors[stage.kcSel & 3][i]);
    value[3] = byte(g_gxState.kcolors[stage.kaSel & 3][(stage.kaSel - GX_TEV_KASEL_K0_R) / 4]);
    return value;
  }

  Int4 Color(const gx::TevStage& stage, u32 arg) const {
    const Int4 texel = Swapped(in_.texel, g_gxState.tevSwapTable[stage.tevSwapTex]);
    const Int4 rasterised = Swapped(in_.rasterised, g_gxState.tevSwapTable[stage.tevSwapRas]);
    switch (arg) {
      case GX_CC_TEXC: return texel;
      case GX_CC_TEXA: return Same(texel[3]);
      case GX_CC_RASC: return rasterised;
      case GX_CC_RASA: return Same(rasterised[3]);
      case GX_CC_ONE: return Same(255);
      case GX_CC_HALF: return Same(128);
      case GX_CC_KONST: return Konst(stage);
      case GX_CC_ZERO: return {};
      // Arguments 0 to 7 alternate between a register's colour and its alpha, so 5 is the alpha of
      // register 2.
      default: return arg & 1 ? Same(registers_[arg / 2][3]) : registers_[arg / 2];
    }
  }

  s32 Alpha(const gx::TevStage& stage, u32 arg) const {
    // Indexed by the alpha argument. Zero and konst have no entry and are handled before the
    // lookup. These colour arguments repeat alpha in every component, so component 0 will do.
    constexpr u32 kSameColor[] = {GX_CC_APREV, GX_CC_A0,   GX_CC_A1,
                                  GX_CC_A2,    GX_CC_TEXA, GX_CC_RASA};
    if (arg == GX_CA_ZERO) return 0;
    return arg == GX_CA_KONST ? Konst(stage)[3] : Color(stage, kSameColor[arg])[0];
  }

  void RunStage(const gx::TevStage& stage) {
    const Int4 a = Color(stage, stage.colorA), b = Color(stage, stage.colorB);
    const Int4 c = Color(stage, stage.colorC), d = Color(stage, stage.colorD);
    // Read before the colour result is written, because both halves of a stage see the registers
    // as the stage before left them.
    const Arguments alpha{Alpha(stage, stage.alphaA), Alpha(stage, stage.alphaB),
                          Alpha(stage, stage.alphaC), Alpha(stage, stage.alphaD)};
    for (u32 i = 0; i < 3; ++i)
      registers_[stage.colorOp.outReg][i] = Combine(stage.colorOp, {a[i], b[i], c[i], d[i]}, a, b);
    registers_[stage.alphaOp.outReg][3] = Combine(stage.alphaOp, alpha, a, b);
  }

  const PixelInputs& in_;
  std::array<Int4, 4> registers_;
};

gx::TevOp RandomOp() {
  gx::TevOp op;
  // Kinds 0 to 3 are add or subtract, and 4 to 11 become 8 to 15, the comparisons. Those keep the
  // default bias and scale, which Combine does not read for them.
  const u32 kind = Random(12);
  op.op = kind < 4 ? kind & 1 : kind + 4;
  if (op.op < GX_TEV_COMP_R8_GT) {
    op.bias = Random(3);
    op.scale = Random(4);
  }
  op.outReg = Random(4);
  op.clamp = Random(2) != 0;
  return op;
}

gx::TevStage RandomStage() {
  gx::TevStage stage;
  for (u32* arg : {&stage.colorA, &stage.colorB, &stage.colorC, &stage.colorD}) *arg = Random(16);
  for (u32* arg : {&stage.alphaA, &stage.alphaB, &stage.alphaC, &stage.alphaD}) *arg = Random(8);
  stage.colorOp = RandomOp();
  stage.alphaOp = RandomOp();
  stage.kcSel = GX_TEV_KCSEL_K0 + Random(4);
  stage.kaSel = GX_TEV_KASEL_K0_R + Random(16);
  stage.texCoordId = 0;
  stage.texMapId = 0;
  stage.channelId = GX_COLOR0A0;
  stage.tevSwapRas = Random(4);
  stage.tevSwapTex = Random(4);
  return stage;
}

gx::Vec4 ToUnit(const Int4& value) {
  gx::Vec4 unit;
  for (u32 i = 0; i < 4; ++i)
    unit[i] = static_cast<f32>(value[i]) * 0.003921569f;  // as the register decoder does
  return unit;
}

// Reads g_gxState at the time of the call. As a streamed gtest message it is built only after a
// failure.
std::string Describe(const PixelInputs& inputs) {
  std::string text = fmt::format("\nregisters {} texel {} rasterised {}", inputs.registers,
                                 inputs.texel, inputs.rasterised);
  const auto describe = [](const gx::TevOp& op) {
    return fmt::format("op {} bias {} scale {} to {}{}", op.op, op.bias, op.scale, op.outReg,
                       op.clamp ? " clamped" : "");
  };
  for (u32 i = 0; i < g_gxState.numTevStages; ++i) {
    const gx::TevStage& s = g_gxState.tevStages[i];
    text += fmt::format("\ncolor {} {} {} {} {}, alpha {} {} {} {} {}", s.colorA, s.colorB,
                        s.colorC, s.colorD, describe(s.colorOp), s.alphaA, s.alphaB, s.alphaC,
                        s.alphaD, describe(s.alphaOp));
  }
  return text;
}

TEST(Tev, MatchesTheIntegerModel) {
  std::array<Rgba, kTargetSize * kTargetSize> texels;
  for (Rgba& texel : texels) texel = std::bit_cast<Rgba>(static_cast<u32>(g_random()));

  for (u32 round = 0; round < 60; ++round) {
    ResetState();
    AddAttribute(GX_VA_CLR0, GX_CLR_RGBA, GX_RGBA8);
    AddAttribute(GX_VA_TEX0, GX_TEX_ST, GX_F32);
    g_gxState.numTexGens = 1;
    g_gxState.texCoordScales[0].sizeS = g_gxState.texCoordScales[0].sizeT = kTargetSize - 1;
    SetTexture(0, kTargetSize, kTargetSize, texels);
    g_gxState.colorChannelConfig[0].matSrc = g_gxState.colorChannelConfig[2].matSrc = GX_SRC_VTX;
    for (gx::TevSwap& swap : g_gxState.tevSwapTable)
      swap = {Random(4), Random(4), Random(4), Random(4)};
    for (gx::Vec4& konst : g_gxState.kcolors) {
      konst = ToUnit({static_cast<s32>(Random(256)), static_cast<s32>(Random(256)),
                      static_cast<s32>(Random(256)), static_cast<s32>(Random(256))});
    }
    PixelInputs inputs;
    for (u32 i = 0; i < 4; ++i) {
      // Whole multiples of 256 are where a wrap goes wrong.
      for (s32& channel : inputs.registers[i])
        channel = static_cast<s32>(Random(4) == 0 ? Random(8) * 256 : Random(2048)) - 1024;
      g_gxState.colorRegs[i] = ToUnit(inputs.registers[i]);
    }
    for (s32& channel : inputs.rasterised) channel = static_cast<s32>(Random(256));
    g_gxState.numTevStages = static_cast<u8>(1 + Random(4));
    for (u32 i = 0; i < g_gxState.numTevStages; ++i) g_gxState.tevStages[i] = RandomStage();

    // All four vertices carry the same colour, so it is constant over the quad, while u and v lay
    // one texel on each pixel.
    const Picture picture = RenderQuad(-0.5f, [&](VertexBytes& vertex, f32 u, f32 v) {
      for (const s32 channel : inputs.rasterised) vertex.U8({static_cast<u32>(channel)});
      vertex.F32({u, v});
    });
    for (u32 i = 0; i < texels.size(); ++i) {
      inputs.texel = {texels[i].r, texels[i].g, texels[i].b, texels[i].a};
      const Rgba expected = Model(inputs).Run();
      const Rgba seen = picture.color[i];
      ASSERT_EQ(std::bit_cast<u32>(seen), std::bit_cast<u32>(expected))
          << "round " << round << " pixel " << i << Describe(inputs);
    }
  }
}

}  // namespace
}  // namespace ochre::test
