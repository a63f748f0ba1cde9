/*
 * Writes the texture bindings and the fragment code that samples them ahead of the combiner.
 * Coordinates become integers in 1/128 texel, may be shifted by an indirect texel, and are divided
 * by the texture size again just before sampling. Indirect stages come first, since the offsets of
 * later stages read their `t_IndTexCoordN`. The combiner stages follow in index order, because
 * `t_TexCoord` carries a coordinate from one to the next. The combiner then picks up the texels as
 * `sampledN`.
 */
#include "ochre/shader/texture_sampling.h"

#include <array>

#include "ochre/state/key_queries.h"

namespace ochre::gx {
namespace {

// One object serves one shader: it remembers which variables its text has declared, and a second
// object on the same text would declare them again.
class Sampler {
 public:
  Sampler(const ShaderConfig& config, std::string& text)
      : config_(config), text_(text), zStage_(ZTextureStage(config)) {}

  void EmitIndirectStage(u32 k) {
    const IndStage& stage = config_.indStages[k];
    // FixedCoord may append a declaration, so it has to run before the statement that uses its
    // result is appended.
    const std::string coord = FixedCoord(UsedTexCoord(config_, stage.texCoordId));
    // The scales are used as right shifts: scale 2 turns 640, or 5 texels, into 160, or 1.25
    // texels.
    for (const u32 scale : {stage.scaleS, stage.scaleT}) {
      if (scale > GX_ITS_256) Log.fatal("unhandled indirect scale {}", scale);
    }
    // The variable is declared even without a texture, so that later stages can still name it.
    if (stage.texMapId >= kTexMapCount) {
      Append(text_, "\n    let t_IndTexCoord{} = vec3i(0);", k);
      return;
    }
    // The texel's alpha, blue and green bytes are s, t and u.
    Append(text_,
           "\n    // Indirect stage {0}"
           "\n    let ind{0}_sample_fixed = {1} >> vec2u({2}u, {3}u);"
           "\n    let t_IndTexCoord{0} = tev_byte_vec3f(textureSampleBias(tex{4}, tex{4}_samp,"
           " vec2f(ind{0}_sample_fixed) / (ubuf.tex{4}_size_bias.xy * 128.0), "
           "ubuf.tex{4}_size_bias.z).abg);",
           k, coord, stage.scaleS, stage.scaleT, stage.texMapId);
  }

  void EmitStage(u32 i) {
    const TevStage& stage = config_.tevStages[i];
    const auto coord = UsedTexCoord(config_, stage.texCoordId);
    const bool bends = KeepsRunningCoord(config_, i);
    // The stage that supplies the depth texture samples even if its combiner arguments never
    // mention a texel.
    const bool samples =
        (ReadsTexture(stage) || zStage_ == i) && stage.texMapId < kTexMapCount && coord.has_value();
    // This comes before the early return because a later stage may add to the running coordinate
    // even if this one samples nothing.
    if (bends) EmitRunningCoord(i, coord);
    if (!samples) return;
    const std::string fixed =
        bends ? "t_TexCoord" : fmt::format("tev_s24_fixed_vec2i({})", FixedCoord(coord));
    Append(text_,
           "\n    let sampled{0} = textureSampleBias(tex{1}, tex{1}_samp,"
           " vec2f({2}) / (ubuf.tex{1}_size_bias.xy * 128.0), ubuf.tex{1}_size_bias.z);",
           i, stage.texMapId, fixed);
  }

 private:
  static bool ReadsTexture(const TevStage& stage) {
    for (const u32 arg : {stage.colorA, stage.colorB, stage.colorC, stage.colorD}) {
      if (arg == GX_CC_TEXC || arg == GX_CC_TEXA) return true;
    }
    for (const u32 arg : {stage.alphaA, stage.alphaB, stage.alphaC, stage.alphaD}) {
      if (arg == GX_CA_TEXA) return true;
    }
    return false;
  }

  // Declared once, by its first reader.
  std::string FixedCoord(std::optional<u32> coord) {
    if (!coord) return "vec2i(0)";
    if (!fixedDeclared_[*coord]) {
      // The conversion drops the fraction: u = 0.5 with a scale of 64 gives 4096, which is 32
      // texels.
      Append(text_,
             "\n    let tex{0}_fixed_uv = vec2i(tex{0}_uv * ubuf.texcoord{0}_scale.xy * 128.0);",
             *coord);
      fixedDeclared_[*coord] = true;
    }
    return fmt::format("tex{}_fixed_uv", *coord);
  }

  // Without effect, the result is empty.
  std::string Offset(u32 i, std::optional<u32> coord) {
    // Appends the offset calculation and returns the name of its variable. The indirect texel it
    // reads must already be declared.
    const TevStage& stage = config_.tevStages[i];
    if (stage.indTexMtxId == GX_ITM_OFF || !HasIndirectStage(config_, stage.indTexStage)) return {};
    if (stage.indTexFormat > GX_ITF_3)
      Log.fatal("unhandled indirect format {}", stage.indTexFormat);
    // Narrower formats use the upper bits of the byte: 200 >> 3 is 25.
    constexpr u32 kFormatShift[] = {0, 3, 4, 5};
    Append(text_, "\n    var ind{}_coord = t_IndTexCoord{} >> vec3u({}u);", i, stage.indTexStage,
           kFormatShift[stage.indTexFormat]);
    // Bits 0, 1 and 2 of the selector switch the bias for s, t and u. For 8-bit texels, -128 moves
    // the range 0 to 255 to -128 to 127.
    if (const u32 bias = stage.indTexBiasSel; bias != GX_ITB_NONE) {
      Append(text_, "\n    ind{0}_coord = ind{0}_coord + vec3i({1}, {2}, {3}) * {4};", i, bias & 1,
             bias >> 1 & 1, bias >> 2 & 1, stage.indTexFormat == GX_ITF_8 ? -128 : 1);
    }

    // The low two bits pick the matrix, so ids 1, 5 and 9 all give 0. Ids 4 and 8 wrap around to a
    // huge number, but both reach the empty return before it is used.
    const u32 matrix = (stage.indTexMtxId & 3) - 1;
    // The shift by 3 goes from 1024ths to 128ths: an entry of 512, or 0.5, times texel 16 is 8192,
    // and >> 3 leaves 1024, or 8 texels.
    if (stage.indTexMtxId <= GX_ITM_2) {
      // Entries are scaled by 1024, texels by 128.
      Append(text_,
             "\n    let ind{0}_c0 = ubuf.ind_mtx[{1}];"
             "\n    let ind{0}_c1 = ubuf.ind_mtx[{2}];"
             "\n    var ind{0}_offset_fixed = (ind{0}_c0.xy * ind{0}_coord.x + ind{0}_c0.zw * "
             "ind{0}_coord.y"
             " + ind{0}_c1.xy * ind{0}_coord.z) >> vec2u(3u);",
             i, 2 * matrix, 2 * matrix + 1);
    } else if (coord && stage.indTexMtxId >= GX_ITM_S0 && stage.indTexMtxId <= GX_ITM_T2 &&
               stage.indTexMtxId != 8) {
      // These scale the coordinate itself.
      Append(text_, "\n    var ind{0}_offset_fixed = ({1} * vec2i(ind{0}_coord.{2})) >> vec2u(8u);",
             i, FixedCoord(coord), stage.indTexMtxId < GX_ITM_T0 ? 'x' : 'y');
    } else {
      return {};
    }
    // A positive exponent shifts right and a negative one left: 2 quarters the offset and -1
    // doubles it. WGSL shift amounts are unsigned, hence the two branches.
    Append(
        text_,
        "\n    let ind{0}_shift = ubuf.ind_mtx[{1}].z;"
        "\n    if (ind{0}_shift >= 0) {{ ind{0}_offset_fixed = ind{0}_offset_fixed >> "
        "vec2u(u32(ind{0}_shift)); }}"
        "\n    else {{ ind{0}_offset_fixed = ind{0}_offset_fixed << vec2u(u32(-ind{0}_shift)); }}",
        i, 2 * matrix + 1);
    return fmt::format("ind{}_offset_fixed", i);
  }

  static std::string Wrap(const std::string& value, u32 wrap) {
    if (wrap == GX_ITW_OFF) return value;
    if (wrap >= GX_ITW_0) return "0";
    // 256 texels down to 16, in 1/128 texel.
    return fmt::format("({} & {})", value, (0x8000u >> (wrap - GX_ITW_256)) - 1);
  }

  void EmitRunningCoord(u32 i, std::optional<u32> coord) {
    const TevStage& stage = config_.tevStages[i];
    Append(text_, "\n    // TEV stage {} indirect", i);
    if (!runningDeclared_) text_ += "\n    var t_TexCoord = vec2i(0);";
    runningDeclared_ = true;

    // Both calls may append lines of their own, so they precede the assignment that uses their
    // results.
    const std::string base = FixedCoord(coord);
    const std::string offset = Offset(i, coord);
    Append(text_, "\n    t_TexCoord {} vec2i({}, {}){}{};", stage.indTexAddPrev ? "+=" : "=",
           Wrap(base + ".x", stage.indTexWrapS), Wrap(base + ".y", stage.indTexWrapT),
           offset.empty() ? "" : " + ", offset);
    // Sign-extends from 24 bits, so 8388608 becomes -8388608; the next stage that adds to the
    // coordinate starts from the wrapped value.
    text_ += "\n    t_TexCoord = tev_s24_fixed_vec2i(t_TexCoord);";
  }

  const ShaderConfig& config_;
  std::string& text_;
  std::optional<u32> zStage_;
  std::array<bool, kMaxTexGens> fixedDeclared_{};
  bool runningDeclared_ = false;
};

}  // namespace

void EmitTextureBindings(const ShaderInfo& info, ShaderText& text) {
  for (u32 map = 0; map < kTexMapCount; ++map) {
    if ((info.texMapsUsed >> map & 1) == 0) continue;
    // Numbers follow the map, not the count of maps in use: map 3 has bindings 6 and 7 even if it
    // is the only one.
    Append(text.bindings,
           "\n@group(2) @binding({1})\nvar tex{0}: texture_2d<f32>;"
           "\n@group(2) @binding({2})\nvar tex{0}_samp: sampler;",
           map, 2 * map, 2 * map + 1);
  }
}

void EmitTextureSamples(const ShaderConfig& config, const ShaderInfo& info, ShaderText& text) {
  Sampler sampler(config, text.fragmentInputs);
  for (u32 k = 0; k < kMaxIndStages; ++k) {
    if (info.indStagesUsed >> k & 1) sampler.EmitIndirectStage(k);
  }
  for (u32 i = 0; i < TevStageCount(config); ++i) sampler.EmitStage(i);
}

}  // namespace ochre::gx
