/*
 * Sends the graphics state a test has prepared through the command stream and back, so that the
 * test goes on with what the decoder understood. The writers work from a copy of the global state,
 * and each packs one group of fields into CP, XF or BP registers and appends them to one shared
 * buffer. The global state is then cleared and the buffer decoded into it. A comparison reports
 * fields that came back different, and the few settings the writers do not send are copied over at
 * the end.
 */
#include "tests/ochre/shader/register_loads.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "ochre/state/vertex_registers.h"
#include "ochre/stream/command_format.h"
#include "ochre/stream/decoder.h"
#include "tests/ochre/support/command_bytes.h"

namespace ochre::test {
namespace {

using gx::GXState;
using ::test::CommandBytes;

// Eight bits that wrap and do not clamp: 1 becomes 255, while 256 / 255 becomes 0.
u32 Byte(f32 value) { return static_cast<u32>(std::lround(value * 255)) & 0xFF; }
// Eleven bits in two's complement, so combiner registers keep values below 0 and above 1: -1
// becomes -255, stored as 0x701.
u32 Signed11(f32 value) { return static_cast<u32>(std::lround(value * 255)) & 0x7FF; }
u32 Bits(f32 value) { return std::bit_cast<u32>(value); }

// Registers name a coordinate and a channel even where none is used.
gx::TevStage AsRegistersSayIt(gx::TevStage stage) {
  if (stage.texCoordId == gx::kNoTexCoord) stage.texCoordId = 0;
  if (stage.channelId == gx::kNoChannel) stage.channelId = GX_COLOR_ZERO;
  return stage;
}

// ---- Vertices ----

void WriteVertices(CommandBytes& out, const GXState& state) {
  // The words gather bits from every attribute, so they are written after the loop has finished.
  gx::DescriptorWords descriptor{};
  gx::FormatWords format{0, 0, 0};
  for (u32 attr = GX_VA_PNMTXIDX; attr <= GX_VA_TEX7; ++attr) {
    gx::encode_descriptor(descriptor, attr, state.vtxDesc[attr]);
    // Matrix indices have a descriptor but neither a format nor an array stride.
    if (attr < GX_VA_POS) continue;
    gx::encode_format(format, attr, state.vtxFmts[0][attr]);
    out.Cp(static_cast<u8>(0xB0 + attr - GX_VA_POS), state.arrays[attr].stride);
  }
  out.Cp(0x50, descriptor[0]).Cp(0x60, descriptor[1]);
  out.Cp(0x70, format[0]).Cp(0x80, format[1]).Cp(0x90, format[2]);
}

// ---- Transform ----

void WriteMatrix(CommandBytes& out, u32 address, const gx::Matrix3x4& m) {
  out.XfFloats(static_cast<u16>(address), {m[0][0], m[0][1], m[0][2], m[0][3],  //
                                           m[1][0], m[1][1], m[1][2], m[1][3],  //
                                           m[2][0], m[2][1], m[2][2], m[2][3]});
}

void WriteMatrices(CommandBytes& out, const GXState& state) {
  for (u32 i = 0; i < 10; ++i) {
    // A matrix takes 12 words, so position matrix 1 starts at 12, and the ten of them end at 0x78,
    // where the texture matrices begin.
    WriteMatrix(out, 12 * i, state.pnMtx[i].pos);
    WriteMatrix(out, 0x78 + 12 * i, state.texMtxs[i]);
    const gx::Matrix3x4& n = state.pnMtx[i].nrm;
    out.XfFloats(static_cast<u16>(0x400 + 9 * i),
                 {n[0][0], n[0][1], n[0][2], n[1][0], n[1][1], n[1][2], n[2][0], n[2][1], n[2][2]});
  }
  for (u32 i = 0; i < 20; ++i) WriteMatrix(out, 0x500 + 12 * i, state.ptTexMtxs[i]);
  const gx::Matrix4x4& p = state.proj;
  // Six numbers and the type stand for the whole projection. The second number of the first two
  // rows sits in column 3 when orthographic and in column 2 in perspective. The decoder has to
  // rebuild the remaining entries, since ExpectState compares the full matrix.
  const u32 column = state.projType == GX_ORTHOGRAPHIC ? 3 : 2;
  out.XfFloats(0x1020, {p[0][0], p[0][column], p[1][1], p[1][column], p[2][2], p[2][3]});
  out.Xf(0x1026, {state.projType});
}

void WriteLighting(CommandBytes& out, const GXState& state) {
  for (u32 i = 0; i < 8; ++i) {
    const gx::Light& light = state.lights[i];
    const u32 color = Byte(light.color[0]) << 24 | Byte(light.color[1]) << 16 |
                      Byte(light.color[2]) << 8 | Byte(light.color[3]);
    const auto& [a, k, p, d] = std::tie(light.cosAtt, light.distAtt, light.pos, light.dir);
    // Lights lie 16 words apart, and the colour is the fourth word of each. Thirteen words follow
    // one another: colour, angle attenuation, distance attenuation, position, direction.
    out.Xf(static_cast<u16>(0x603 + 16 * i),
           {color, Bits(a[0]), Bits(a[1]), Bits(a[2]), Bits(k[0]), Bits(k[1]), Bits(k[2]),
            Bits(p[0]), Bits(p[1]), Bits(p[2]), Bits(d[0]), Bits(d[1]), Bits(d[2])});
  }
  constexpr u32 kAttenuation[] = {1, 3, 0};  // by GXAttnFn
  for (u32 i = 0; i < 4; ++i) {
    const gx::ColorChannelConfig& channel = state.colorChannelConfig[i];
    // The mask is split, with lights 0 to 3 at bit 2 and lights 4 to 7 at bit 11. A mask of 0x21
    // thus sets bits 2 and 12.
    const u32 lights = static_cast<u32>(state.colorChannelState[i].lightMask);
    out.Xf(static_cast<u16>(0x100E + i),
           {channel.matSrc | u32{channel.lightingEnabled} << 1 | (lights & 15) << 2 |
            channel.ambSrc << 6 | channel.diffFn << 7 | kAttenuation[channel.attnFn] << 9 |
            (lights >> 4) << 11});
  }
  // One register holds a channel's colour and alpha.
  for (u32 n = 0; n < 2; ++n) {
    // Takes the colour from channel n and the alpha from channel n + 2. The member pointer lets
    // one packing serve both ambient and material.
    const auto word = [&](gx::Vec4 gx::ColorChannelState::*color) {
      const gx::Vec4& rgb = state.colorChannelState[n].*color;
      const gx::Vec4& alpha = state.colorChannelState[n + 2].*color;
      return Byte(rgb[0]) << 24 | Byte(rgb[1]) << 16 | Byte(rgb[2]) << 8 | Byte(alpha[3]);
    };
    out.Xf(static_cast<u16>(0x100A + n), {word(&gx::ColorChannelState::ambColor)});
    out.Xf(static_cast<u16>(0x100C + n), {word(&gx::ColorChannelState::matColor)});
  }
}

u32 GeneratorWord(const gx::TcgConfig& tcg) {
  const u32 thirdIsRead = tcg.inputAB11 ? 0 : 4;
  // Both constants carry the colour row 2 at bit 7; they differ in the generator type at bit 4,
  // which is 2 for the first colour and 3 for the second.
  if (tcg.type == GX_TG_SRTG) return thirdIsRead | (tcg.src == GX_TG_COLOR1 ? 0x130 : 0x120);
  if (tcg.type >= GX_TG_BUMP0 && tcg.type <= GX_TG_BUMP7) {
    // Generator type 1 at bit 4, with the source coordinate at bit 12 and the light number at bit
    // 15.
    return thirdIsRead | 0x10 | 5 << 7 | (tcg.src - GX_TG_TEXCOORD0) << 12 |
           (tcg.type - GX_TG_BUMP0) << 15;
  }
  u32 row = 2;  // the colour
  if (tcg.src <= GX_TG_NRM) row = tcg.src;
  // The colour occupies row 2, between the normal and the binormal, so later sources move up by
  // one: GX_TG_TEX0 is 4 and reads row 5.
  if (tcg.src == GX_TG_BINRM || tcg.src == GX_TG_TANGENT) row = tcg.src + 1;
  if (tcg.src >= GX_TG_TEX0 && tcg.src <= GX_TG_TEX7) row = tcg.src + 1;
  return thirdIsRead | (tcg.type == GX_TG_MTX3x4 ? 2 : 0) | row << 7;
}

void WriteTexCoords(CommandBytes& out, const GXState& state) {
  // Matrix indices count rows of four floats, three to a matrix, hence the factor. The position
  // matrix takes the lowest six bits, coordinates 0 to 3 follow it, and the later ones start again
  // at bit 0 of the second word.
  u32 indexA = 3 * state.currentPnMtx, indexB = 0;
  for (u32 i = 0; i < gx::kMaxTexGens; ++i) {
    const gx::TcgConfig& tcg = state.tcgs[i];
    out.Xf(static_cast<u16>(0x1040 + i), {GeneratorWord(tcg)});
    out.Xf(static_cast<u16>(0x1050 + i), {(tcg.postMtx - GX_PTTEXMTX0) | u32{tcg.normalize} << 8});
    if (i < 4)
      indexA |= tcg.mtx << (6 + 6 * i);
    else
      indexB |= tcg.mtx << (6 * (i - 4));
    const gx::TexCoordScale& scale = state.texCoordScales[i];
    out.Bp(static_cast<u8>(0x30 + 2 * i),
           scale.sizeS | scale.biasS << 16 | scale.lineOffset << 18 | scale.pointOffset << 19);
    out.Bp(static_cast<u8>(0x31 + 2 * i), scale.sizeT | scale.biasT << 16);
  }
  out.Cp(0x30, indexA).Cp(0x40, indexB);
  // The number of coordinates goes to this XF register and also to BP register 0 in WritePixels;
  // both come from the same field.
  out.Xf(0x1012, {state.dualTexReg}).Xf(0x103F, {state.numTexGens});
}

// ---- Combiner ----

u32 OpBits(const gx::TevOp& op) {
  const bool compares = op.op >= GX_TEV_COMP_R8_GT;
  // A bias of 3 marks a comparison, whose own bias and scale are not sent. Its low bit picks
  // greater or equal, and the pair number takes the place of the scale: operation 11 gives 1 at
  // bit 18 and (11 - 8) / 2 = 1 at bit 20.
  const u32 operation = compares ? 3 << 16 | (op.op & 1) << 18 | (op.op - 8) / 2 << 20
                                 : op.bias << 16 | op.op << 18 | op.scale << 20;
  return operation | u32{op.clamp} << 19 | op.outReg << 22;
}

// The map, the coordinate and the channel of one stage.
u32 OrderBits(const gx::TevStage& stage) {
  const bool textured = stage.texMapId != gx::kNoTexMap;
  // Holds five entries, so the channel must lie between GX_COLOR0A0 and the fourth code after it.
  constexpr u32 kChannels[] = {0, 1, 7, 5, 6};  // from GX_COLOR0A0
  const u32 channel = kChannels[stage.channelId - GX_COLOR0A0];
  return (textured ? stage.texMapId | 1 << 6 : 0) | stage.texCoordId << 3 | channel << 7;
}

void WriteStages(CommandBytes& out, const GXState& state) {
  for (u32 i = 0; i < gx::kMaxTevStages; ++i) {
    const gx::TevStage& s = state.tevStages[i];
    out.Bp(static_cast<u8>(0xC0 + 2 * i),
           s.colorD | s.colorC << 4 | s.colorB << 8 | s.colorA << 12 | OpBits(s.colorOp));
    out.Bp(static_cast<u8>(0xC1 + 2 * i), s.tevSwapRas | s.tevSwapTex << 2 | s.alphaD << 4 |
                                              s.alphaC << 7 | s.alphaB << 10 | s.alphaA << 13 |
                                              OpBits(s.alphaOp));
    out.Bp(static_cast<u8>(0x10 + i),
           s.indTexStage | s.indTexFormat << 2 | s.indTexBiasSel << 4 | s.indTexAlphaSel << 7 |
               s.indTexMtxId << 9 | s.indTexWrapS << 13 | s.indTexWrapT << 16 |
               u32{s.indTexUseOrigLOD} << 19 | u32{s.indTexAddPrev} << 20);
  }
  // Each register serves two stages, and a swap table is spread over two registers. With i = 5
  // these are stages 10 and 11 and the blue and alpha of table 2.
  for (u32 i = 0; i < 8; ++i) {
    const gx::TevStage &even = state.tevStages[2 * i], &odd = state.tevStages[2 * i + 1];
    const gx::TevSwap& swap = state.tevSwapTable[i / 2];
    out.Bp(static_cast<u8>(0x28 + i), OrderBits(even) | OrderBits(odd) << 12);
    const u32 channels = i % 2 == 0 ? swap.red | swap.green << 2 : swap.blue | swap.alpha << 2;
    out.Bp(static_cast<u8>(0xF6 + i),
           channels | even.kcSel << 4 | even.kaSel << 9 | odd.kcSel << 14 | odd.kaSel << 19);
  }
  for (u32 i = 0; i < 4; ++i) {
    const gx::Vec4 &r = state.colorRegs[i], &k = state.kcolors[i];
    const u8 address = static_cast<u8>(0xE0 + 2 * i);
    out.Bp(address, Signed11(r[0]) | Signed11(r[3]) << 12);
    out.Bp(address + 1, Signed11(r[2]) | Signed11(r[1]) << 12);
    // Constants share their addresses with the combiner registers, and bit 23 tells them apart.
    // Without it these writes would overwrite the registers sent just before.
    out.Bp(address, 1 << 23 | Byte(k[0]) | Byte(k[3]) << 12);
    out.Bp(address + 1, 1 << 23 | Byte(k[2]) | Byte(k[1]) << 12);
  }
}

void WriteIndirect(CommandBytes& out, const GXState& state) {
  const auto& stages = state.indStages;
  u32 order = 0;
  // Six bits per indirect stage: three for the map, then three for the coordinate.
  for (u32 i = 0; i < 4; ++i) order |= (stages[i].texMapId | stages[i].texCoordId << 3) << (6 * i);
  out.Bp(0x27, order);
  for (u32 i = 0; i < 2; ++i) {
    const gx::IndStage &a = stages[2 * i], &b = stages[2 * i + 1];
    out.Bp(static_cast<u8>(0x25 + i), a.scaleS | a.scaleT << 4 | b.scaleS << 8 | b.scaleT << 12);
  }
  for (u32 i = 0; i < 3; ++i) {
    const gx::IndTexMtx& matrix = state.indTexMtxs[i];
    // The biased exponent is cut into three pairs of bits, one per column register, lowest first.
    // An exponent of 1 becomes 18, sent as 2, 0 and 1.
    const u32 scale = static_cast<u32>(matrix.scaleExp + 17);
    for (u32 column = 0; column < 3; ++column) {
      const auto entry = [&](u32 row) {
        // Signed steps of 1/1024 in 11 bits: 0.5 is 512 and -0.5 is 0x600. An entry of 1 would be
        // 0x400, which reads as -1, so entries must stay below 1.
        return static_cast<u32>(std::lround(matrix.mtx[row][column] * 1024)) & 0x7FF;
      };
      out.Bp(static_cast<u8>(0x06 + 3 * i + column),
             entry(0) | entry(1) << 11 | (scale >> (2 * column) & 3) << 22);
    }
  }
}

// ---- Pixels ----

void WritePixels(CommandBytes& out, const GXState& state) {
  // The register numbers front and back culling the other way round from the API.
  constexpr u32 kCull[] = {0, 2, 1, 3};
  // The stage count is stored less one, so there must be at least one stage; 0 would wrap and
  // spill over the neighbouring fields.
  out.Bp(0x00, state.numTexGens | (state.numTevStages - 1u) << 10 | kCull[state.cullMode] << 14 |
                   state.numIndStages << 16);
  out.Bp(0x22, state.lineSize | state.lineTexOffset << 16 | state.pointTexOffset << 19 |
                   u32{state.lineHalfAspect} << 22);
  out.Bp(0x40, u32{state.depthCompare} | state.depthFunc << 1 | u32{state.depthUpdate} << 4);
  // By blend mode. Subtraction has a bit of its own at 11, while blending and logic use the lowest
  // two.
  constexpr u32 kModes[] = {0, 1, 2, 1 << 11};
  out.Bp(0x41, kModes[state.blendMode] | u32{state.colorUpdate} << 3 | u32{state.alphaUpdate} << 4 |
                   state.blendFacDst << 5 | state.blendFacSrc << 8 | state.blendOp << 12);
  out.Bp(0x43, state.pixelFormat | u32{state.zCompLoc} << 6);
  // Bit 8 switches the constant on, so an alpha of 0 is sent as 0x100 and stays distinct from -1,
  // which means off.
  out.Bp(0x42, state.dstAlpha == -1 ? 0 : 1u << 8 | static_cast<u32>(state.dstAlpha));
  const gx::AlphaCompare& alpha = state.alphaCompare;
  out.Bp(0xF3,
         alpha.ref0 | alpha.ref1 << 8 | alpha.comp0 << 16 | alpha.comp1 << 19 | alpha.op << 22);
  out.Bp(0xF4, state.zTexBias).Bp(0xF5, state.zTexFormat | state.zTexOp << 2);
  const gx::FogState& fog = state.fog;
  for (u32 i = 0; i < 6; ++i) out.Bp(static_cast<u8>(0xE8 + i), state.fogRange[i]);
  // The register keeps the upper 20 bits of the float, and the low 12 are lost. A test needs an A
  // such as 0.25, 0x3E800000, whose low bits are zero, or the comparison fails. The same holds for
  // C below.
  out.Bp(0xEE, fog.aBits >> 12).Bp(0xEF, fog.bMagnitude).Bp(0xF0, fog.bShift);
  // The projection bit of the type goes to bit 20 and the curve to the three bits above: type 10
  // becomes 1 at bit 20 and 2 at bit 21.
  out.Bp(0xF1, Bits(fog.c) >> 12 | (fog.type >> 3) << 20 | (fog.type & 7) << 21);
  out.Bp(0xF2, Byte(fog.color[2]) | Byte(fog.color[1]) << 8 | Byte(fog.color[0]) << 16);
}

// ---- What came out ----

template <class T>
bool SameBytes(const T& a, const T& b) {
  return std::memcmp(&a, &b, sizeof(T)) == 0;
}

void ExpectColor(const gx::Vec4& seen, const gx::Vec4& wanted, const char* what) {
  // Rounding to steps of 1/255 moves a value by up to half a step: 0.5 returns as 128 / 255. The
  // small addition absorbs float error at that limit.
  for (u32 i = 0; i < 4; ++i) EXPECT_NEAR(seen[i], wanted[i], 0.5f / 255 + 1e-6f) << what;
}

void ExpectState(const GXState& seen, const GXState& wanted) {
  // Stages and coordinates beyond the counts in use are sent as well but not compared.
  for (u32 i = 0; i < wanted.numTevStages; ++i) {
    EXPECT_TRUE(SameBytes(seen.tevStages[i], wanted.tevStages[i])) << "stage " << i;
  }
  for (u32 i = 0; i < std::min<u32>(wanted.numTexGens, gx::kMaxTexGens); ++i)
    EXPECT_TRUE(SameBytes(seen.tcgs[i], wanted.tcgs[i])) << "coordinate " << i;
  for (u32 i = 0; i < 4; ++i) {
    EXPECT_TRUE(SameBytes(seen.colorChannelConfig[i], wanted.colorChannelConfig[i]))
        << "channel " << i;
    ExpectColor(seen.colorRegs[i], wanted.colorRegs[i], "combiner register");
    ExpectColor(seen.kcolors[i], wanted.kcolors[i], "constant");
  }
  EXPECT_TRUE(SameBytes(seen.indStages, wanted.indStages));
  // Compared exactly, so a test's entries must be multiples of 1/1024.
  EXPECT_EQ(seen.indTexMtxs[0].mtx, wanted.indTexMtxs[0].mtx);
  EXPECT_TRUE(SameBytes(seen.alphaCompare, wanted.alphaCompare));
  EXPECT_TRUE(SameBytes(seen.tevSwapTable, wanted.tevSwapTable));
  EXPECT_EQ(seen.proj, wanted.proj);
  EXPECT_EQ(seen.fog.type, wanted.fog.type);
  EXPECT_EQ(seen.fog.c, wanted.fog.c);
  EXPECT_EQ(seen.fog.aBits, wanted.fog.aBits);
  EXPECT_EQ(seen.numTexGens, wanted.numTexGens);
  EXPECT_EQ(seen.cullMode, wanted.cullMode);
  EXPECT_EQ(seen.blendMode, wanted.blendMode);
  EXPECT_EQ(seen.dstAlpha, wanted.dstAlpha);
  EXPECT_EQ(seen.pixelFormat, wanted.pixelFormat);
}

}  // namespace

// Call it after the state is complete and before drawing. It replaces the global state, so
// colours, for instance, are afterwards rounded to what the registers can hold.
void LoadThroughRegisters() {
  GXState wanted = gx::g_gxState;
  for (gx::TevStage& stage : wanted.tevStages) stage = AsRegistersSayIt(stage);
  CommandBytes commands;
  WriteVertices(commands, wanted);
  WriteMatrices(commands, wanted);
  WriteLighting(commands, wanted);
  WritePixels(commands, wanted);
  WriteTexCoords(commands, wanted);
  WriteStages(commands, wanted);
  WriteIndirect(commands, wanted);

  GXState& state = gx::g_gxState;
  // Must follow the copy and the encoding. Starting from defaults, a field the decoder fails to
  // set shows up as a difference instead of keeping its old value.
  state = {};
  gx::fifo::reset_cp_register_cache();
  const std::span<const u8> bytes = commands;
  // The decoder has to consume every byte. On a mismatch the assertion leaves this function but
  // not the calling test, and the settings below are not restored.
  ASSERT_EQ(gx::fifo::process(bytes.data(), static_cast<u32>(bytes.size()), true), bytes.size());
  ExpectState(state, wanted);
  // None of the writers sends the viewports or the byte order of the arrays, so they are taken
  // from the copy, or the draw that follows would run with defaults.
  state.logicalViewport = wanted.logicalViewport;
  state.renderViewport = wanted.renderViewport;
  state.xfViewport = wanted.xfViewport;
  for (u32 attr = 0; attr < gx::kAttrCount; ++attr)
    state.arrays[attr].littleEndian = wanted.arrays[attr].littleEndian;
}

}  // namespace ochre::test
