/*
 * Writes the WGSL of the vertex stage, position and normal first, then the texture coordinates.
 * EmitVertexTransform has to run before EmitTexCoords, whose text uses in_pnmtxidx, mv_pos and the
 * loaded attributes that the former declares. Triangles take one vertex per invocation, whereas
 * lines and points pull their vertices by instance and are widened to quads in clip space. A
 * coordinate passes through tc{n}, tc{n}_tmp and tc{n}_proj, for source, texture matrix and post
 * transform, and ends in an output that the fragment inputs unpack; bump coordinates go straight
 * to tc{n}_proj.
 */
#include "ochre/shader/vertex_stage.h"

#include "ochre/shader/channel_lighting.h"
#include "ochre/shader/vertex_attributes.h"
#include "ochre/state/key_queries.h"

namespace ochre::gx {
namespace {

// These numbers are the ones stored in the key's flags, and MakeLineBlock's caller compares the
// class with a literal 3 for points, so they cannot be reordered here alone.
enum PrimitiveClass : u32 { kTriangles, kLines, kLineStrip, kPoints };

u32 ClassOf(const ShaderConfig& config) { return config.flags & kShaderPrimitiveMask; }

// The name by which all loads number the vertex.
std::string_view VertexName(const ShaderConfig& config) {
  return ClassOf(config) == kTriangles ? "vidx" : "in_vidx";
}

std::string MatrixIndexLoad(const ShaderConfig& config, std::string_view vertex) {
  return IsPresent(config, GX_VA_PNMTXIDX) ? attr_load(config, GX_VA_PNMTXIDX, vertex)
                                           : vtx_attr(config, GX_VA_PNMTXIDX);
}

void EmitTriangleVertex(const ShaderConfig& config, std::string& body) {
  // A present index is declared by EmitAttributes instead, and a second let of the same name would
  // not compile.
  if (!IsPresent(config, GX_VA_PNMTXIDX)) body += "\n    let in_pnmtxidx = ubuf.current_pnmtx;";
}

// Lines and points are one instance each, drawn as a quad of the vertices 0 to 3.
void EmitExpandedVertex(const ShaderConfig& config, ShaderText& text) {
  text.vertexParameters += ",\n    @builtin(instance_index) iidx: u32";
  std::string& body = text.vertexBody;
  if (ClassOf(config) == kPoints) {
    Append(body,
           "\n    let in_vidx = iidx;"
           "\n    let in_pos = {};"
           "\n    let in_pnmtxidx = {};"
           "\n    let mv_pos = vec4f(in_pos, 1.0) * ubuf.postex_mtx[in_pnmtxidx];",
           attr_load(config, GX_VA_POS, "in_vidx"), MatrixIndexLoad(config, "in_vidx"));
    return;
  }
  // Corners 0 and 1 belong to end a, 2 and 3 to end b. Instance 3 joins vertices 6 and 7 of a line
  // list, but 3 and 4 of a strip.
  Append(
      body,
      "\n    let use_b = vidx >= 2u;\n    let vidx_a = iidx * {}u;\n    let vidx_b = vidx_a + 1u;"
      "\n    let in_vidx = select(vidx_a, vidx_b, use_b);",
      ClassOf(config) == kLines ? 2 : 1);
  // Each corner loads both ends, as it needs the direction of the line to widen it.
  for (const std::string_view end : {"a", "b"}) {
    const std::string vertex = fmt::format("vidx_{}", end);
    Append(body,
           "\n    let in_pos_{0} = {1};"
           "\n    let in_pnmtxidx_{0} = {2};"
           "\n    let mv_pos_{0} = vec4f(in_pos_{0}, 1.0) * ubuf.postex_mtx[in_pnmtxidx_{0}];",
           end, attr_load(config, GX_VA_POS, vertex), MatrixIndexLoad(config, vertex));
  }
  for (const std::string_view name : {"in_pos", "in_pnmtxidx", "mv_pos"}) {
    Append(body, "\n    let {0} = select({0}_a, {0}_b, use_b);", name);
  }
}

void EmitAttributes(const ShaderConfig& config, std::string& body) {
  const bool expanded = ClassOf(config) != kTriangles;
  for (u32 attr = GX_VA_PNMTXIDX; attr <= GX_VA_TEX7; ++attr) {
    // EmitExpandedVertex has already declared these two under the same names.
    if (!IsPresent(config, attr) || (expanded && (attr == GX_VA_POS || attr == GX_VA_PNMTXIDX)))
      continue;
    Append(body, "\n    let {} = {};", vtx_attr(config, attr),
           attr_load(config, attr, VertexName(config)));
  }
}

// The corner moves by half the point size in pixels, and 2 / viewport size turns pixels into
// normalized units. The factor clip.w cancels the later division by w, so the size does not shrink
// with distance.
constexpr std::string_view kPointPosition = R"(
    let clip = vec4f(mv_pos, 1.0) * ubuf.proj;
    let viewport_scale = ubuf.render_viewport_size / max(ubuf.logical_viewport_size, vec2f(1.0));
    let point_size = ubuf.line_width * min(viewport_scale.x, viewport_scale.y);
    let corner = vec2f(select(-1.0, 1.0, (vidx & 1u) != 0u), select(-1.0, 1.0, vidx >= 2u));
    let offset_ndc = corner * point_size * 0.5 * 2.0 / ubuf.render_viewport_size;
    out.pos = vec4f(clip.xy + offset_ndc * clip.w, clip.zw);)";

// The line is widened at right angles to its direction in pixels; in normalized units the angle
// would be skewed on a viewport that is not square. With a width of 2 on a viewport 640 wide, each
// side of a vertical line moves by 2 * 0.5 * 2 / 640 = 0.003125, which is one pixel. If both ends
// coincide the direction is (1, 0), since a zero vector cannot be normalized.
constexpr std::string_view kLinePosition = R"(
    let clip_a = vec4f(mv_pos_a, 1.0) * ubuf.proj;
    let clip_b = vec4f(mv_pos_b, 1.0) * ubuf.proj;
    let delta_px = (clip_b.xy / clip_b.w - clip_a.xy / clip_a.w) * 0.5 * ubuf.render_viewport_size;
    let dir_px = select(vec2f(1.0, 0.0), normalize(delta_px), dot(delta_px, delta_px) > 1e-10);
    let viewport_scale = ubuf.render_viewport_size / max(ubuf.logical_viewport_size, vec2f(1.0));
    let width_px = ubuf.line_width * min(viewport_scale.x, viewport_scale.y);
    let side = select(-1.0, 1.0, (vidx & 1u) != 0u);
    let offset_ndc = vec2f(-dir_px.y, dir_px.x) * width_px * 0.5 * side * 2.0 / ubuf.render_viewport_size;
    let clip = select(clip_a, clip_b, use_b);
    out.pos = vec4f(clip.xy + offset_ndc * clip.w, clip.zw);)";

// The console samples pixels off their centre, by a twelfth of a pixel in each direction.
constexpr std::string_view kPixelCentre = R"(
    let gx_pixel_center_correction = vec2f(-1.0, 1.0) / (6.0 * max(abs(ubuf.render_viewport_size), vec2f(1.0)));
    out.pos = vec4f(out.pos.xy + out.pos.w * gx_pixel_center_correction, out.pos.zw);)";

std::string TexCoordSource(const ShaderConfig& config, u32 n) {
  const TcgConfig& tcg = config.tcgs[n];
  const u32 src = tcg.src;
  if (src >= GX_TG_TEX0 && src <= GX_TG_TEX7)
    return fmt::format("vec4f({}, 1.0, 1.0)", vtx_attr(config, GX_VA_TEX0 + src - GX_TG_TEX0));
  switch (src) {
    case GX_TG_POS: return fmt::format("vec4f({}, 1.0)", vtx_attr(config, GX_VA_POS));
    case GX_TG_NRM: return fmt::format("vec4f({}, 1.0)", vtx_attr(config, GX_VA_NRM));
    case GX_TG_BINRM:
      return fmt::format("vec4f({}, 1.0)", normal_group_load(config, 1, VertexName(config)));
    case GX_TG_TANGENT:
      return fmt::format("vec4f({}, 1.0)", normal_group_load(config, 2, VertexName(config)));
    case GX_TG_COLOR0:
    case GX_TG_COLOR1:
      return fmt::format("vec4f({}.rgb, 1.0)", VertexChannelName(config, src - GX_TG_COLOR0));
    // The value behind GX_TG_COLOR1 takes the vertex's texture coordinate with the texgen's own
    // number.
    case GX_TG_COLOR1 + 1:
      return fmt::format("vec4f({}, 1.0, 1.0)", vtx_attr(config, GX_VA_TEX0 + n));
    default: Log.fatal("unhandled tcg src {}", src);
  }
}

// An earlier coordinate, moved by how far a light leans towards the surface's binormal and tangent.
void EmitEmboss(const ShaderConfig& config, u32 n, std::string& body) {
  // The source coordinate must already stand in the text as a tc_proj variable, hence be emitted
  // before n; without a source the offset starts from 0. The type picks the light, so GX_TG_BUMP0
  // + 2 uses light 2.
  const TcgConfig& tcg = config.tcgs[n];
  const auto source = EmbossSource(config, n);
  Append(body,
         "\n    let tc{0}_light = normalize(ubuf.lights[{1}].pos - mv_pos);"
         "\n    var tc{0}_proj = vec3f({2} + vec2f("
         "dot(tc{0}_light, vec4f({3}, 0.0) * ubuf.nrm_mtx[in_pnmtxidx]), "
         "dot(tc{0}_light, vec4f({4}, 0.0) * ubuf.nrm_mtx[in_pnmtxidx])), 1.0);",
         n, tcg.type - GX_TG_BUMP0,
         source ? fmt::format("tc{}_proj.xy", *source) : std::string("vec2f(0.0)"),
         normal_group_load(config, 1, VertexName(config)),
         normal_group_load(config, 2, VertexName(config)));
}

void EmitTexMatrix(const ShaderConfig& config, const ShaderInfo& info, u32 n, std::string& body) {
  const TcgConfig& tcg = config.tcgs[n];
  if (!IsMatrixTexGen(tcg)) {
    Append(body, "\n    var tc{0}_tmp = vec3f(tc{0}.xy, 1.0);", n);
    return;
  }
  // The vertex's choice is known only on the GPU, so the block is indexed by the matrix number
  // itself, while a fixed matrix goes through posMtxSlot.
  if (IsPresent(config, GX_VA_TEX0MTXIDX + n)) {
    // Vertices may choose the identity too, which is no matrix of the block.
    Append(
        body,
        "\n    var tc{0}_tmp = tc{0}.xyz;"
        "\n    if (in_texmtxidx{0} < {1}u) {{ tc{0}_tmp = tc{0} * ubuf.postex_mtx[in_texmtxidx{0}"
        " / 3u]; }}",
        n, u32{GX_IDENTITY});
  } else if (const auto matrix = TexMatrixId(tcg)) {
    Append(body, "\n    var tc{0}_tmp = tc{0} * ubuf.postex_mtx[{1}];", n,
           info.posMtxSlot[*matrix]);
  } else {
    Append(body, "\n    var tc{0}_tmp = tc{0}.xyz;", n);
  }
  // Two rows yield no q, so it is set to 1 whatever the matrix in the block has in its third row.
  if (tcg.type == GX_TG_MTX2x4) Append(body, "\n    tc{}_tmp.z = 1.0;", n);
}

void EmitPostTransform(const ShaderConfig& config, u32 n, std::string& body) {
  const TcgConfig& tcg = config.tcgs[n];
  const bool enabled = (config.flags & kShaderDualTex) != 0;
  // Normalizing and post matrices both count only with the dual-texture flag; without it the
  // coordinate passes through unchanged.
  if (enabled && tcg.normalize) Append(body, "\n    tc{0}_tmp = normalize(tc{0}_tmp);", n);
  const auto slot = PostMatrixSlot(tcg);
  if (enabled && slot) {
    Append(body, "\n    var tc{0}_proj = vec4f(tc{0}_tmp, 1.0) * ubuf.postmtx[{1}];", n, *slot);
  } else {
    Append(body, "\n    var tc{0}_proj = tc{0}_tmp;", n);
  }
}

// Lines and points may spread their texture over the quad.
void EmitQuadTexOffset(const ShaderConfig& config, u32 n, std::string& body) {
  if (ClassOf(config) == kTriangles) return;
  // The mask is tested when the shader runs, so switching the offset on or off needs no other
  // shader text. Points spread along both axes, lines only across their width.
  Append(body, "\n    if ((ubuf.line_texcoord_mask & {}u) != 0u) {{", 1u << n);
  if (ClassOf(config) == kPoints) {
    Append(body,
           "\n      if ((vidx & 1u) != 0u) {{ tc{0}_proj.x += ubuf.line_tex_offset; }}"
           "\n      if (vidx >= 2u) {{ tc{0}_proj.y += ubuf.line_tex_offset; }}",
           n);
  } else {
    Append(body, "\n      if ((vidx & 1u) != 0u) {{ tc{0}_proj.y += ubuf.line_tex_offset; }}", n);
  }
  body += "\n    }";
}

}  // namespace

void EmitVertexTransform(const ShaderConfig& config, ShaderText& text) {
  if (!IsPresent(config, GX_VA_POS)) Log.fatal("unmapped vtx attr {}", u32{GX_VA_POS});
  std::string& body = text.vertexBody;
  if (ClassOf(config) == kTriangles) {
    EmitTriangleVertex(config, body);
  } else {
    EmitExpandedVertex(config, text);
  }
  EmitAttributes(config, body);
  switch (ClassOf(config)) {
    case kTriangles:
      body +=
          "\n    let mv_pos = vec4f(in_pos, 1.0) * ubuf.postex_mtx[in_pnmtxidx];"
          "\n    out.pos = vec4f(mv_pos, 1.0) * ubuf.proj;";
      break;
    case kPoints: body += kPointPosition; break;
    default: body += kLinePosition; break;
  }
  body += kPixelCentre;
  // The squared length is tested because a normal of zero length cannot be normalized; it stays as
  // it is.
  Append(body,
         "\n    let nrm_tmp = vec4f({}, 0.0) * ubuf.nrm_mtx[in_pnmtxidx];"
         "\n    let mv_nrm = select(nrm_tmp, normalize(nrm_tmp), dot(nrm_tmp, nrm_tmp) > 1e-10);",
         vtx_attr(config, GX_VA_NRM));
}

void EmitTexCoords(const ShaderConfig& config, const ShaderInfo& info, ShaderText& text) {
  std::string& body = text.vertexBody;
  for (u32 n = 0; n < kMaxTexGens; ++n) {
    if ((info.texCoordsUsed >> n & 1) == 0) continue;
    const TcgConfig& tcg = config.tcgs[n];
    if (IsBumpTexGen(tcg)) {
      EmitEmboss(config, n, body);
    } else {
      Append(body, "\n    var tc{} = {};", n, TexCoordSource(config, n));
      if (tcg.inputAB11) Append(body, "\n    tc{}.z = 1.0;", n);
      EmitTexMatrix(config, info, n, body);
      EmitPostTransform(config, n, body);
    }
    // The fragment text of a 3x4 coordinate skips its division when q is 0, so xy is halved and
    // clamped here instead: (3, 0.5) becomes (1, 0.25).
    if (IsMatrixTexGen(tcg)) {
      // What the console's projection gives for q = 0.
      Append(body,
             "\n    if (tc{0}_proj.z == 0.0) {{ tc{0}_proj = vec3f(clamp(tc{0}_proj.xy / 2.0, "
             "vec2f(-1.0), vec2f(1.0)), 0.0); }}",
             n);
    }
    EmitQuadTexOffset(config, n, body);

    const u32 location = text.TakeLocation();
    // Only this type keeps q in its output. The division waits for the fragment, because s / q
    // does not vary linearly across a triangle.
    if (tcg.type == GX_TG_MTX3x4) {
      Append(text.vertexOutputs, "\n    @location({}) tex{}_uvw: vec3f,", location, n);
      Append(body, "\n    out.tex{0}_uvw = tc{0}_proj;", n);
      Append(text.fragmentInputs,
             "\n    var tex{0}_uv = in.tex{0}_uvw.xy;"
             "\n    if (in.tex{0}_uvw.z != 0.0) {{ tex{0}_uv = tex{0}_uv / in.tex{0}_uvw.z; }}",
             n);
    } else {
      Append(text.vertexOutputs, "\n    @location({}) tex{}_uv: vec2f,", location, n);
      Append(body, "\n    out.tex{0}_uv = tc{0}_proj.xy;", n);
      Append(text.fragmentInputs, "\n    var tex{0}_uv = in.tex{0}_uv.xy;", n);
    }
  }
}

}  // namespace ochre::gx
