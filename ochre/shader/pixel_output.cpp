/*
 * Writes the end of the fragment stage, which takes the combined colour in `prev` through depth
 * texture, fog, overflow, alpha test and stored alpha. EmitPixelOutput fixes that order: fog may
 * read the depth that the Z texture made, and the test must see alpha before it is replaced. The
 * alpha test is simplified while the text is built, so tests that always pass leave no code.
 * Shaders that also write depth or a second colour get an output struct from EmitOutputs.
 */
#include "ochre/shader/pixel_output.h"

#include "ochre/state/key_queries.h"

namespace ochre::gx {
namespace {

// Device depth runs opposite to the console's 24-bit depth, so it is flipped and scaled by 2^24: a
// pos.z of 0.75 gives 4194304. EmitOutputs applies the inverse.
constexpr std::string_view kFragmentDepth =
    "u32(round(clamp(1.0 - in.pos.z, 0.0, 1.0) * 16777216.0))";

// Declares `ztexCoord`, which fog and the depth output read. Without a stage that samples the
// texture the texel counts as zero, and only the bias in the low 24 bits of zTex is left.
void EmitZTexture(const ShaderConfig& config, ShaderText& text) {
  const auto stage = ZTextureStage(config);
  std::string& body = text.fragmentBody;
  Append(body,
         "\n    // Z texture\n    let ztexRaw = vec4u(round(clamp({}, vec4f(0.0), vec4f(1.0)) * "
         "255.0));",
         stage ? fmt::format("sampled{}", *stage) : "vec4f(0.0)");
  // 8 bits in alpha, 16 in alpha and red, 24 in the colour.
  constexpr std::string_view kTexelDepth[] = {
      "ztexRaw.a",
      "((ztexRaw.a << 8u) | ztexRaw.r)",
      "((ztexRaw.r << 16u) | (ztexRaw.g << 8u) | ztexRaw.b)",
      "((ztexRaw.r << 16u) | (ztexRaw.g << 8u) | ztexRaw.b)",
  };
  // Sums wrap at 24 bits. For format 1, an alpha of 0x12 and a red of 0x34 make 0x1234, and a bias
  // of 0x10 makes that 0x1244. The format has two bits, so all its values lie within the four
  // entries.
  Append(body, "\n    var ztexCoord = ({}u + {}) & 0x00ffffffu;", config.zTex & 0xFFFFFF,
         kTexelDepth[config.zTex >> 24 & 3]);
  // With any other operation the texture's depth replaces the fragment's.
  if (ZTextureOp(config) == GX_ZT_ADD)
    Append(body, "\n    ztexCoord = (ztexCoord + {}) & 0x00ffffffu;", kFragmentDepth);
}

// The console keeps ten samples of the distance correction from the screen's edge to its middle.
constexpr std::string_view kFogRange = R"(
    let fogRangeOffset = (2.0 * (in.pos.x / ubuf.fog.range_base.y)) - 1.0 - ubuf.fog.range_base.x;
    let fogRangeFloatIndex = clamp(9.0 - abs(fogRangeOffset) * 9.0, 0.0, 9.0);
    let fogRangeIndexLower = u32(fogRangeFloatIndex);
    let fogRangeIndexUpper = fogRangeIndexLower + 1u;
    let fogRangeKLower = ubuf.fog.range_k[fogRangeIndexLower >> 2u][fogRangeIndexLower & 3u];
    let fogRangeKUpper = ubuf.fog.range_k[fogRangeIndexUpper >> 2u][fogRangeIndexUpper & 3u];
    let fogRangeK = mix(fogRangeKLower, fogRangeKUpper, fract(fogRangeFloatIndex));
    fogZe *= sqrt(fogRangeOffset * fogRangeOffset + fogRangeK * fogRangeK) / fogRangeK;)";

// Bit 3 of the type means orthographic and does not change the curve, so 10 gives the same one as
// 2. Types 0, 8 and everything above 15 are fatal. For a fogF of 0.5, curves 4 to 7 give 0.9375,
// 0.75, 0.0625 and 0.25.
std::string_view FogCurve(u8 fogType) {
  switch (fogType <= 15 ? fogType & 7 : 0) {
    case 1:
    case 2:
    case 3: return "fogF";
    case 4: return "1.0 - exp2(-8.0 * fogF)";
    case 5: return "1.0 - exp2(-8.0 * fogF * fogF)";
    case 6: return "exp2(-8.0 * (1.0 - fogF))";
    case 7: return "exp2(-8.0 * (1.0 - fogF) * (1.0 - fogF))";
    default: Log.fatal("invalid fog type {}", fogType);
  }
}

// `depth` is a WGSL expression for a 24-bit integer, either ztexCoord or the fragment's own depth.
// Fog changes only the colour, so the alpha test is not affected by it.
void EmitFog(const ShaderConfig& config, std::string_view depth, ShaderText& text) {
  text.structures += R"(
struct Fog {
    color: vec4f,
    a: f32,
    b: f32,
    c: f32,
    pad: f32,
    range_base: vec4f,
    range_k: array<vec4f, 3>,
})";
  std::string& body = text.fragmentBody;
  Append(body, "\n    // Fog\n    let fogZCoord = {};", depth);
  const bool orthographic = (config.fogType & 8) != 0;
  // Orthographic depth is linear, so a scale is enough. In perspective the distance is a quotient
  // of the depth.
  if (orthographic) {
    body += "\n    var fogZe = ubuf.fog.a * f32(fogZCoord) / 16777216.0;";
  } else {
    body +=
        "\n    let fogShiftedZ = fogZCoord >> u32(ubuf.fog.pad);"
        "\n    var fogZe = (ubuf.fog.a * 16777216.0) / (ubuf.fog.b - f32(fogShiftedZ));";
  }
  // Works on fogZe, so it must stand between its declaration and fogF. In the middle of the range
  // the index is 9 and its upper neighbour 10, still inside the twelve values, and the factor
  // there is 1.
  if (config.flags & kShaderFogRange) body += kFogRange;
  Append(body,
         "\n    let fogF = clamp(fogZe - ubuf.fog.c, 0.0, 1.0);"
         "\n    let fogZ = {};"
         "\n    prev = vec4f(mix(prev.rgb, ubuf.fog.color.rgb, clamp(fogZ, 0.0, 1.0)), prev.a);",
         FogCurve(config.fogType));
}

// One term of the alpha test, or all of it: a condition, or a constant where the references decide.
struct AlphaCompareExpr {
  // Empty when `constant` is set; otherwise in parentheses, so that a "!" in front negates the
  // whole of it.
  std::string text;
  std::optional<bool> constant;
};

// Alpha is compared as an integer from 0 to 255, so a reference at either end can settle the
// result: nothing is less than 0, and everything is at most 255. GX_ALWAYS takes the default.
AlphaCompareExpr alpha_compare(u32 comparison, u8 ref) {
  const auto term = [&](std::string_view op) {
    return AlphaCompareExpr{fmt::format("(alphaCompare {} {}u)", op, ref), {}};
  };
  const auto constant = [](bool value) { return AlphaCompareExpr{{}, value}; };
  switch (comparison) {
    case GX_NEVER: return constant(false);
    case GX_LESS: return ref == 0 ? constant(false) : term("<");
    case GX_EQUAL: return term("==");
    case GX_LEQUAL: return ref == 255 ? constant(true) : term("<=");
    case GX_GREATER: return ref == 255 ? constant(false) : term(">");
    case GX_NEQUAL: return term("!=");
    case GX_GEQUAL: return ref == 0 ? constant(true) : term(">=");
    default: return constant(true);
  }
}

AlphaCompareExpr Negated(const AlphaCompareExpr& term) {
  if (term.constant) return {{}, !*term.constant};
  return {"!" + term.text, {}};
}

// All four operators are symmetric, so swapping the operands is allowed, and it happens at most
// once because the constant is then in front. For example, "always" AND "alpha > 128" leaves just
// the second term, and "always" XOR it leaves its negation.
AlphaCompareExpr Combined(u32 op, const AlphaCompareExpr& a, const AlphaCompareExpr& b) {
  // The constant goes first, if there is one.
  if (!a.constant && b.constant) return Combined(op, b, a);
  switch (op) {
    case GX_AOP_OR:
      if (a.constant) return *a.constant ? a : b;
      return {fmt::format("({} || {})", a.text, b.text), {}};
    case GX_AOP_XOR:
      if (a.constant) return *a.constant ? Negated(b) : b;
      return {fmt::format("({} != {})", a.text, b.text), {}};
    case GX_AOP_XNOR:
      if (a.constant) return *a.constant ? b : Negated(b);
      return {fmt::format("({} == {})", a.text, b.text), {}};
    default:
      if (a.constant) return *a.constant ? b : a;
      return {fmt::format("({} && {})", a.text, b.text), {}};
  }
}

void EmitAlphaTest(const AlphaCompare& test, std::string& body) {
  const AlphaCompareExpr passes =
      Combined(test.op, alpha_compare(test.comp0, static_cast<u8>(test.ref0)),
               alpha_compare(test.comp1, static_cast<u8>(test.ref1)));
  // A test that always passes emits nothing, and one that never passes discards without computing
  // alphaCompare.
  if (passes.constant) {
    if (!*passes.constant) body += "\n    // Alpha compare\n    discard;";
    return;
  }
  Append(
      body,
      "\n    // Alpha compare\n    let alphaCompare = u32(round(clamp(prev.a, 0.0, 1.0) * 255.0));"
      "\n    if (!{}) {{ discard; }}",
      passes.text);
}

// For shaders that give more than a colour.
void EmitOutputs(bool depth, bool secondColor, ShaderText& text) {
  std::string members, values;
  if (secondColor) {
    // The blend constant, which is the alpha to store, scales the first colour's.
    text.extensions += "enable dual_source_blending;\n";
    members += R"(
    @location(0) @blend_src(0) color: vec4f,
    @location(0) @blend_src(1) factor: vec4f,)";
    // The second output carries the computed alpha as the blend factor, so the first one's alpha
    // is free to be 1.0: scaled by the blend constant, it gives that constant.
    values += R"(
    out.color = vec4f(prev.rgb, 1.0);
    out.factor = vec4f(prev.a);)";
  } else {
    members += "\n    @location(0) color: vec4f,";
    values += "\n    out.color = prev;";
  }
  // Reads ztexCoord, so `depth` may be true only after EmitZTexture has run. A ztexCoord of
  // 4194304 goes back to a depth of 0.75.
  if (depth) {
    members += "\n    @builtin(frag_depth) depth: f32,";
    values += "\n    out.depth = 1.0 - f32(ztexCoord) / 16777216.0;";
  }
  Append(text.structures, "\nstruct FragmentOutput {{{}\n}};", members);
  text.fragmentResult = "FragmentOutput";
  text.fragmentReturn = fmt::format("\n    var out: FragmentOutput;{}\n    return out;", values);
}

}  // namespace

void EmitPixelOutput(const ShaderConfig& config, const ShaderInfo& info, ShaderText& text) {
  const bool zTexture = ZTextureOp(config) != GX_ZT_DISABLE;
  if (zTexture) EmitZTexture(config, text);
  if (info.flags & kInfoFog) EmitFog(config, zTexture ? "ztexCoord" : kFragmentDepth, text);
  // Comes after fog and before the test, so the test sees alpha as the overflow function leaves
  // it.
  text.fragmentBody += "\n    prev = tev_overflow_vec4f(prev);";
  EmitAlphaTest(config.alphaCompare, text.fragmentBody);
  // After the test, which judges the computed alpha.
  if (info.flags & kInfoDstAlpha) text.fragmentBody += "\n    prev.a = ubuf.dst_alpha.x;";
  const bool secondColor = (config.flags & kShaderSecondColor) != 0;
  if (zTexture || secondColor) EmitOutputs(zTexture, secondColor, text);
}

}  // namespace ochre::gx
