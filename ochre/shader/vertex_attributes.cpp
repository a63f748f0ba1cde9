/*
 * Turns a vertex layout into WGSL text, so the strings built here are expressions or variable
 * names and not values. attr_load asks Locate for the buffer, offset and byte order of an
 * attribute and wraps them in the fetch function of its format; vtx_attr gives the name under
 * which the loaded value is known afterwards, or a substitute for an absent attribute.
 * normal_group_load goes the same way for one vector of a triple normal. A format without a fetch
 * function is fatal while the text is built.
 */
#include "ochre/shader/vertex_attributes.h"

#include <fmt/format.h>

#include "ochre/state/key_queries.h"
#include "ochre/state/vertex_size.h"

namespace ochre::gx {
namespace {

constexpr u32 kNormalTripleComponents = 9;

// Where an attribute's bytes are: a buffer, an offset in it, and their order.
struct Source {
  std::string_view buffer;
  std::string offset;
  bool littleEndian;
};

// `index` picks one of several indices in the vertex, `elementOffset` the bytes behind the
// element's start.
Source Locate(const ShaderConfig& config, u32 attr, std::string_view vertex, u32 index = 0,
              u32 elementOffset = 0) {
  const AttrConfig& record = config.attrs[attr];
  const bool direct = record.type == GX_DIRECT;
  const u32 indexSize = record.type == GX_INDEX16 ? 2 : 1;
  // A vertex can hold several indices in a row: the third 16-bit one of an attribute at offset 4
  // lies at 4 + 2 * 2 = 8. For indexed data elementOffset belongs to the array and is added
  // further down.
  const u32 inVertex = record.offset + (direct ? elementOffset : index * indexSize);
  const std::string at =
      fmt::format("ubuf.vtx_start + {} * {}u + {}u", vertex, config.vtxSize, inVertex);
  if (direct) return {"vbuf", at, false};

  // The shader packs the array starts four to a row, so the array 5 behind the position is
  // array_start[1][1].
  const u32 array = attr - GX_VA_POS;
  // Indices are always in console order; the array has an order of its own.
  const std::string element = record.type == GX_INDEX16
                                  ? fmt::format("raw_fetch_u16_1(&vbuf, {}, false)", at)
                                  : fmt::format("raw_fetch_u8_1(&vbuf, {})", at);
  return {"abuf",
          fmt::format("ubuf.array_start[{}][{}] + {} * {}u + {}u", array / 4, array % 4, element,
                      record.stride, elementOffset),
          record.littleEndian != 0};
}

std::string fetch_attr(const AttrConfig& record, const Source& source, u32 count) {
  // Indexed by compType, so the names must keep the order of the GX enum.
  constexpr std::string_view kFixedTypes[] = {"u8", "s8", "u16", "s16"};
  if (record.compType <= GX_S16) {
    return fmt::format("fetch_{}_{}(&{}, {}, {}u, {})", kFixedTypes[record.compType], count,
                       source.buffer, source.offset, record.frac, source.littleEndian);
  }
  if (record.compType == GX_F32) {
    return fmt::format("fetch_f32_{}(&{}, {}, {})", count, source.buffer, source.offset,
                       source.littleEndian);
  }
  Log.fatal("fetch_attr: Unimplemented {}", record.compType);
}

std::string fetch_color_attr(const AttrConfig& record, const Source& source) {
  constexpr std::string_view kFormats[] = {"rgb565", "rgb8", "rgbx8", "rgba4", "rgba6", "rgba8"};
  if (record.compType > GX_RGBA8) Log.fatal("fetch_color_attr: Unimplemented {}", record.compType);
  return fmt::format("fetch_{}(&{}, {}, {})", kFormats[record.compType], source.buffer,
                     source.offset, source.littleEndian);
}

u32 normal_component_size(const AttrConfig& record) {
  if (record.compType > GX_F32) Log.fatal("attr_comp_type_size: Unimplemented {}", record.compType);
  return comp_type_size(GX_VA_NRM, GXCompType{record.compType});
}

}  // namespace

std::string vtx_attr(const ShaderConfig& config, u32 attr) {
  const bool present = IsPresent(config, attr);
  if (attr == GX_VA_PNMTXIDX) return present ? "in_pnmtxidx" : "ubuf.current_pnmtx";
  if (attr == GX_VA_NRM) return present ? "in_nrm" : "vec3f(1.0, 0.0, 0.0)";
  if (attr == GX_VA_CLR0 || attr == GX_VA_CLR1) {
    return present ? fmt::format("in_clr{}", attr - GX_VA_CLR0) : "vec4f(1.0)";
  }
  if (attr >= GX_VA_TEX0 && attr <= GX_VA_TEX7) {
    return present ? fmt::format("in_tex{}_uv", attr - GX_VA_TEX0) : "vec2f(0.0, 0.0)";
  }
  // Position and texture matrix indices have no substitute, so callers must test for their
  // presence first.
  if (!present) Log.fatal("unmapped vtx attr {}", attr);
  if (attr == GX_VA_POS) return "in_pos";
  if (attr >= GX_VA_TEX0MTXIDX && attr <= GX_VA_TEX7MTXIDX)
    return fmt::format("in_texmtxidx{}", attr - GX_VA_TEX0MTXIDX);
  Log.fatal("unhandled vtx attr {}", attr);
}

std::string attr_load(const ShaderConfig& config, u32 attr, std::string_view vertex) {
  const AttrConfig& record = config.attrs[attr];
  if (attr < GX_VA_POS) {
    // Matrix indices count rows. Texture matrices are divided where they are used.
    const std::string row = fmt::format("raw_fetch_u8_1(&vbuf, ubuf.vtx_start + {} * {}u + {}u)",
                                        vertex, config.vtxSize, record.offset);
    // Three rows make a matrix, so row 6 is matrix 2. Texture indices stay raw because
    // EmitTexMatrix first compares them with GX_IDENTITY.
    return attr == GX_VA_PNMTXIDX ? fmt::format("({} / 3u)", row) : row;
  }
  if (attr > GX_VA_TEX7) Log.fatal("attr_load: Unimplemented {}", attr);

  const Source source = Locate(config, attr, vertex);
  if (attr == GX_VA_CLR0 || attr == GX_VA_CLR1) return fetch_color_attr(record, source);
  // The count is fixed at three, as cnt is 9 for a triple normal; this reads just its first
  // vector.
  if (attr == GX_VA_NRM) return fetch_attr(record, source, 3);
  const std::string value = fetch_attr(record, source, record.cnt);
  if (attr == GX_VA_POS) return record.cnt == 2 ? fmt::format("vec3f({}, 0.0)", value) : value;
  return record.cnt == 1 ? fmt::format("vec2f({}, 0.0)", value) : value;
}

std::string normal_group_load(const ShaderConfig& config, u32 group, std::string_view vertex) {
  const AttrConfig& record = config.attrs[GX_VA_NRM];
  // Without a triple normal, binormal and tangent both get the plain normal or its constant.
  if (record.type == GX_NONE || record.cnt != kNormalTripleComponents)
    return vtx_attr(config, GX_VA_NRM);
  const bool indexPerVector = record.type != GX_DIRECT && record.indexCount == 3;
  // Under a single index, or in direct data, the three vectors follow each other: group 2 of s16
  // normals starts 2 * 3 * 2 = 12 bytes behind the first.
  const u32 elementOffset = indexPerVector ? 0 : group * 3 * normal_component_size(record);
  return fetch_attr(
      record, Locate(config, GX_VA_NRM, vertex, indexPerVector ? group : 0, elementOffset), 3);
}

}  // namespace ochre::gx
