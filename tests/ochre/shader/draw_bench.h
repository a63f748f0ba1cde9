// Draws with the generated shaders on the software device and reads the pixels back.
//
// A test says in g_gxState what it wants and draws. The state goes through the registers (see
// register_loads.h), and everything from them to the encoded draw is the renderer's own. A
// validation error fails the test.
#pragma once

#include <array>
#include <bit>
#include <initializer_list>
#include <span>
#include <vector>

#include "ochre/pipeline/gx_pipeline.h"
#include "ochre/state/gx_state.h"
#include "ochre/state/pipeline_config.h"

namespace ochre::test {

constexpr u32 kTargetSize = 16;

struct Rgba {
  u8 r, g, b, a;
  bool operator==(const Rgba&) const = default;
};

struct Picture {
  std::array<Rgba, kTargetSize * kTargetSize> color;
  std::array<f32, kTargetSize * kTargetSize> depth;  // as stored: 1 - the game's
  Rgba At(u32 x, u32 y) const { return color[y * kTargetSize + x]; }
  Rgba Middle() const { return At(kTargetSize / 2, kTargetSize / 2); }
  f32 MiddleDepth() const { return depth[(kTargetSize / 2) * (kTargetSize + 1)]; }
};

// Vertex bytes in console order.
class VertexBytes {
 public:
  VertexBytes& U8(std::initializer_list<u32> values) { return Put<1>(values); }
  VertexBytes& U16(std::initializer_list<u32> values) { return Put<2>(values); }
  VertexBytes& F32(std::initializer_list<f32> values) {
    for (const f32 value : values) Put<4>({std::bit_cast<u32>(value)});
    return *this;
  }
  std::span<const u8> bytes() const { return bytes_; }

 private:
  template <u32 Size>
  VertexBytes& Put(std::initializer_list<u32> values) {
    for (const u32 value : values) {
      for (u32 i = Size; i-- > 0;) bytes_.push_back(static_cast<u8>(value >> 8 * i));
    }
    return *this;
  }
  std::vector<u8> bytes_;
};

// Fresh state: x and y from -1 (left, bottom) to 1, depth z = -1 (near) to 0 (far), no culling, one
// combiner stage without inputs. Vertices have a position of three floats.
void ResetState();

// Adds an attribute to the vertex, behind those before it.
void AddAttribute(GXAttr attr, GXCompCnt count, GXCompType type, GXAttrType how = GX_DIRECT,
                  u8 frac = 0);

// The texture map samples these texels without filtering, in the size they have.
void SetTexture(u32 map, u32 width, u32 height, std::span<const Rgba> texels);

struct Draw {
  GXPrimitive primitive = GX_QUADS;
  std::span<const u8> vertices;
  u32 count = 4;
  std::span<const u8> array;  // of every indexed attribute
  Rgba background{0, 0, 0, 0};
};
Picture Render(const Draw& draw);

// A quad over the whole target at depth z; `vertex` appends the other attributes of corner 0-3,
// which lies at (u, v) = (0, 0), (1, 0), (1, 1), (0, 1) from the top left.
template <class Vertex>
Picture RenderQuad(f32 z, Vertex&& vertex, Rgba background = {0, 0, 0, 0}) {
  VertexBytes bytes;
  constexpr f32 kCorners[4][2] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
  for (const auto& [u, v] : kCorners) {
    bytes.F32({2 * u - 1, 1 - 2 * v, z});
    vertex(bytes, u, v);
  }
  return Render({.vertices = bytes.bytes(), .background = background});
}
inline Picture RenderQuad(f32 z = -0.5f) {
  return RenderQuad(z, [](VertexBytes&, f32, f32) {});
}

}  // namespace ochre::test
