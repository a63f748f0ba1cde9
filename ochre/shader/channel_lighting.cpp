/*
 * Writes the WGSL that computes the two colour channels. lighting_func makes the code for one part
 * of a channel, colour or alpha, and takes the variable names from outside, so the same arithmetic
 * serves both stages. EmitChannels picks the stage: per vertex, the result is interpolated as cc0
 * or cc1; per pixel, position, normal and if needed the vertex colour are interpolated, and the
 * light is computed in the fragment stage. Either way the fragment stage ends up with `rast0` and
 * `rast1` for the channels in use.
 */
#include "ochre/shader/channel_lighting.h"

#include "ochre/shader/vertex_attributes.h"
#include "ochre/state/key_queries.h"

namespace ochre::gx {
namespace {

bool PerPixel(const ShaderConfig& config) { return (config.flags & kShaderPixelLighting) != 0; }

// The names that the same arithmetic uses in either stage.
struct Names {
  std::string result;
  std::string_view position;
  std::string_view normal;
  // An expression, not always a variable: it may be a constant white or an attribute fetch.
  std::string vertexColor;
};

// The colour part computes three components, the alpha part one.
struct Part {
  std::string_view integer;
  std::string_view swizzle;
  std::string_view zero, full;
  // Selects the alpha registers: lightState0 is the colour's light mask and lightState0a the
  // alpha's.
  std::string_view suffix;  // of the register names
  std::string_view shift7, shift8;
};
constexpr Part kColorPart{"vec3i", ".rgb", "vec3i(0)", "vec3i(255)", "", "vec3u(7u)", "vec3u(8u)"};
constexpr Part kAlphaPart{"i32", ".a", "0", "255", "a", "7u", "8u"};

// A vertex with a single colour gives it to channel 0, whichever attribute holds it.
std::string VertexColor(const ShaderConfig& config, u32 channel) {
  // With only GX_VA_CLR1 present, channel 0 reads that attribute and channel 1 is white.
  const bool both = IsPresent(config, GX_VA_CLR0) && IsPresent(config, GX_VA_CLR1);
  if (channel == 1) return both ? vtx_attr(config, GX_VA_CLR1) : "vec4f(1.0)";
  return vtx_attr(config, IsPresent(config, GX_VA_CLR0) ? GX_VA_CLR0 : GX_VA_CLR1);
}

// Leaves ldir, dist2 and dist in the loop body for the attenuation and diffuse code that follows,
// so it has to be emitted before them.
std::string LightDirection(const ColorChannelConfig& channel, const Names& names) {
  std::string text = fmt::format(
      "\n          var ldir = light.pos - {};"
      "\n          let dist2 = dot(ldir, ldir);"
      "\n          let dist = sqrt(dist2);",
      names.position);
  // WGSL's select evaluates both values, so the max keeps the division defined even when its
  // result is not used.
  if (channel.attnFn == GX_AF_NONE) {
    // A light at the vertex itself shines along the normal.
    Append(text, "\n          ldir = select({}, ldir / max(dist, 1e-20), dist > 0.0);",
           names.normal);
  } else {
    text += "\n          ldir = ldir / dist;";
  }
  return text;
}

// Declares `attn`, the factor that scales a light's term. GX_AF_SPOT divides a polynomial over the
// angle by one over the distance: with cos_att (0, 1, 0), dist_att (1, 0, 0) and a cosine of 0.5,
// attn is 0.5.
std::string Attenuation(const ColorChannelConfig& channel, const Names& names) {
  switch (channel.attnFn) {
    case GX_AF_SPOT:
      return "\n          let cosine = max(0.0, dot(ldir, light.dir));"
             "\n          let cos_attn = dot(light.cos_att, vec3f(1.0, cosine, cosine * cosine));"
             "\n          let dist_attn = dot(light.dist_att, vec3f(1.0, dist, dist2));"
             "\n          let attn = max(0.0, cos_attn / dist_attn);";
    // A light behind the surface gets a cosine of 0, which leaves just the constant terms of both
    // polynomials. A zero divisor gives 1 or 0 by the sign of cos_attn instead of an infinity.
    case GX_AF_SPEC:
      // `dir` holds the half-angle vector here, and both polynomials are over its cosine.
      return fmt::format(
          "\n          let cosine = select(0.0, max(0.0, dot({0}, light.dir)), dot({0}, ldir) >= "
          "0.0);"
          "\n          let powers = vec3f(1.0, cosine, cosine * cosine);"
          "\n          let cos_attn = dot(light.cos_att, powers);"
          "\n          let dist_attn = dot({1}, powers);"
          "\n          let attn = select(select(0.0, 1.0, cos_attn > 0.0), max(0.0, cos_attn / "
          "dist_attn), dist_attn != 0.0);",
          names.normal,
          channel.diffFn == GX_DF_NONE ? "light.dist_att" : "normalize(light.dist_att)");
    default: return "\n          let attn = 1.0;";
  }
}

// With GX_DF_SIGN the factor goes negative for a light behind the surface. That light then darkens
// the sum, which is clamped only after all eight lights are in.
std::string Diffuse(const ColorChannelConfig& channel, const Names& names) {
  switch (channel.diffFn) {
    case GX_DF_SIGN: return fmt::format("dot(ldir, {})", names.normal);
    case GX_DF_CLAMP: return fmt::format("max(0.0, dot(ldir, {}))", names.normal);
    default: return "1.0";
  }
}

// Each light's term is rounded by itself before it is added, as the console does.
std::string LitValue(const ColorChannelConfig& channel, u32 n, const Part& part, const Names& names,
                     std::string_view ambient, std::string_view material, std::string_view target) {
  // Shifting by 7 stretches 255 to 256, so full light leaves the material unchanged: 255 * (255 +
  // 1) >> 8 is 255. At half light, 255 * (128 + 1) >> 8 is 128. The outer braces give each block
  // its own scope, so both parts of both channels can reuse names such as `lighting`.
  return fmt::format(
      "\n    {{"
      "\n      var lighting = {integer}(round({ambient}{swizzle} * 255.0));"
      "\n      for (var i = 0u; i < 8u; i++) {{"
      "\n          if ((ubuf.lightState{n}{suffix} & (1u << i)) == 0u) {{ continue; }}"
      "\n          let light = ubuf.lights[i];{direction}{attenuation}"
      "\n          let diff = {diffuse};"
      "\n          lighting = lighting + {integer}(round(attn * diff * light.color{swizzle} * "
      "255.0));"
      "\n      }}"
      "\n      let lacc = clamp(lighting, {zero}, {full});"
      "\n      let material = {integer}(round({material}{swizzle} * 255.0));"
      "\n      let value = (material * (lacc + (lacc >> {shift7}))) >> {shift8};"
      "\n      {target};"
      "\n    }}",
      fmt::arg("integer", part.integer), fmt::arg("ambient", ambient),
      fmt::arg("swizzle", part.swizzle), fmt::arg("n", n), fmt::arg("suffix", part.suffix),
      fmt::arg("direction", LightDirection(channel, names)),
      fmt::arg("attenuation", Attenuation(channel, names)),
      fmt::arg("diffuse", Diffuse(channel, names)), fmt::arg("zero", part.zero),
      fmt::arg("full", part.full), fmt::arg("material", material), fmt::arg("shift7", part.shift7),
      fmt::arg("shift8", part.shift8), fmt::arg("target", target));
}

// The colour part writes the whole channel, so it goes first.
std::string lighting_func(const ShaderConfig& config, u32 n, bool alpha, const Names& names) {
  // Colour parts lie at 0 and 1, alpha parts at 2 and 3: the alpha of channel 1 is entry 3.
  const ColorChannelConfig& channel = config.colorChannels[n + (alpha ? 2 : 0)];
  const Part& part = alpha ? kAlphaPart : kColorPart;
  // Gives either the vertex colour or a register's name, such as ubuf.cc1a_mat for the alpha
  // material of channel 1.
  const auto source = [&](u32 from, std::string_view kind) {
    return from == GX_SRC_VTX ? names.vertexColor
                              : fmt::format("ubuf.cc{}{}_{}", n, part.suffix, kind);
  };
  const std::string material = source(channel.matSrc, "mat");
  // The colour form sets alpha to 1.0 and the alpha form then overwrites only `.a`. In the other
  // order the computed alpha would be lost.
  const std::string_view format =
      alpha ? "{}.a = f32({}) / 255.0" : "{} = vec4f(vec3f({}) / 255.0, 1.0)";
  const auto assign = [&](std::string_view value) {
    return fmt::format(fmt::runtime(format), names.result, value);
  };
  // Without lighting the material passes through, but still rounded to 8 bits as in the lit path:
  // 0.5 becomes 128 / 255.
  if (!channel.lightingEnabled) {
    return fmt::format("\n    {};", assign(fmt::format("{}(round({}{} * 255.0))", part.integer,
                                                       material, part.swizzle)));
  }
  // The word "value" is the name of the variable that LitValue's block declares just before the
  // target line.
  return LitValue(channel, n, part, names, source(channel.ambSrc, "amb"), material,
                  assign("value"));
}

void EmitBothParts(const ShaderConfig& config, u32 n, const Names& names, std::string& text) {
  text += lighting_func(config, n, false, names);
  text += lighting_func(config, n, true, names);
}

// Must agree with what lighting_func reads, since the fragment code names in.clr only where this
// holds. The ambient source counts only with lighting on, because an unlit channel ignores it.
bool NeedsVertexColor(const ColorChannelConfig& channel) {
  return channel.matSrc == GX_SRC_VTX || (channel.lightingEnabled && channel.ambSrc == GX_SRC_VTX);
}

bool FeedsTexCoord(const ShaderConfig& config, const ShaderInfo& info, u32 channel) {
  for (u32 n = 0; n < kMaxTexGens; ++n) {
    const TcgConfig& tcg = config.tcgs[n];
    // Bump generators are left out: their `src` does not make them read a colour channel.
    if ((info.texCoordsUsed >> n & 1) != 0 && !IsBumpTexGen(tcg) &&
        tcg.src == GX_TG_COLOR0 + channel)
      return true;
  }
  return false;
}

void EmitPixelLightInputs(ShaderText& text) {
  Append(text.vertexOutputs, "\n    @location({}) mv_pos: vec3f,", text.TakeLocation());
  Append(text.vertexOutputs, "\n    @location({}) mv_nrm: vec3f,", text.TakeLocation());
  text.vertexBody += "\n    out.mv_pos = mv_pos;\n    out.mv_nrm = mv_nrm;";
  // Interpolation shortens normals: halfway between two unit normals at right angles the length is
  // about 0.71. A normal of nearly zero length is kept as it is, because normalizing it would
  // divide by zero.
  text.fragmentInputs +=
      "\n    let ppl_nrm = select(in.mv_nrm, normalize(in.mv_nrm), dot(in.mv_nrm, in.mv_nrm) > "
      "1e-10);";
}

// Appended as it is, without fmt, so its braces are single.
constexpr std::string_view kLightStruct = R"(
struct Light {
    pos: vec3f,
    dir: vec3f,
    color: vec4f,
    cos_att: vec3f,
    dist_att: vec3f,
};)";

}  // namespace

// Per vertex the channel is a member of the output struct, such as out.cc0. Per pixel it is a
// local variable, vtx_cc0, which EmitChannels declares only when a texture coordinate reads it.
std::string VertexChannelName(const ShaderConfig& config, u32 channel) {
  return fmt::format("{}cc{}", PerPixel(config) ? "vtx_" : "out.", channel);
}

void EmitChannels(const ShaderConfig& config, const ShaderInfo& info, ShaderText& text) {
  if (info.flags & kInfoLighting) {
    text.structures += kLightStruct;
    if (PerPixel(config)) EmitPixelLightInputs(text);
  }
  for (u32 n = 0; n < 2; ++n) {
    // An unused channel takes no location and declares no `rast`, so no later code may name it.
    if ((info.colorChannelsUsed >> n & 1) == 0) continue;
    const Names vertexNames{VertexChannelName(config, n), "mv_pos", "mv_nrm",
                            VertexColor(config, n)};
    if (!PerPixel(config)) {
      Append(text.vertexOutputs, "\n    @location({}) cc{}: vec4f,", text.TakeLocation(), n);
      EmitBothParts(config, n, vertexNames, text.vertexBody);
      Append(text.fragmentInputs, "\n    var rast{0} = in.cc{0};", n);
      continue;
    }
    // Coordinates are made per vertex, so one made from a lit colour needs it here as well.
    if (FeedsTexCoord(config, info, n)) {
      Append(text.vertexBody, "\n    var {}: vec4f;", vertexNames.result);
      EmitBothParts(config, n, vertexNames, text.vertexBody);
    }
    // Either part may want the vertex colour, and one output serves both. It is left out when
    // neither does, to save a location.
    if (NeedsVertexColor(config.colorChannels[n]) ||
        NeedsVertexColor(config.colorChannels[n + 2])) {
      Append(text.vertexOutputs, "\n    @location({}) clr{}: vec4f,", text.TakeLocation(), n);
      Append(text.vertexBody, "\n    out.clr{} = {};", n, VertexColor(config, n));
    }
    Append(text.fragmentInputs, "\n    var rast{}: vec4f;", n);
    // The code goes to fragmentInputs, after the ppl_nrm that EmitPixelLightInputs put there and
    // ahead of the fragment body.
    EmitBothParts(config, n,
                  {fmt::format("rast{}", n), "in.mv_pos", "ppl_nrm", fmt::format("in.clr{}", n)},
                  text.fragmentInputs);
  }
}

}  // namespace ochre::gx
