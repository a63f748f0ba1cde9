// Rectangles of the game's menus and displays.
#include <optional>
#include <span>
#include <vector>

#include "bridge/direct_draws.h"
#include "drifmoor/engine/functions.h"
#include "drifmoor/guest_call.h"
#include "drifmoor/guest_field.h"
#include "gx/gx_copy.h"
#include "platform/big_endian.h"

namespace {

constexpr u32 kCorners = 4;  // top left, top right, bottom left, bottom right
constexpr u32 kMostTextures = 8;

struct QuadColors {
  u32 rgba[kCorners];
};

// Apart from the colours these are guest addresses, read only when the quad is drawn.
struct Quad {
  u32 basePoint, size;  // two floats each
  u32 textures;
  u32 coordinates;  // for each texture four corners of two floats
  // Without colours the vertices have no colour part at all; white isn't put in its place.
  std::optional<QuadColors> colors;
};

class DisplayList {
 public:
  template <typename T>
  void Add(T value) {
    bytes_.resize(bytes_.size() + sizeof value);
    StoreBigEndian(&bytes_[bytes_.size() - sizeof value], value);
  }
  std::span<const u8> Bytes() const { return bytes_; }

 private:
  std::vector<u8> bytes_;
};

void EmitLytDrawQuad(const Quad& quad) {
  // More textures than this and nothing is drawn, not even the plain rectangle.
  if (quad.textures > kMostTextures) return;
  const Field<f32> x{quad.basePoint}, y{quad.basePoint + 4}, width{quad.size},
      height{quad.size + 4};
  // Y points up here, so the bottom is the smaller value.
  const f32 left = x, top = y, right = left + width, bottom = top - height;
  const f32 places[kCorners][2] = {{left, top}, {right, top}, {left, bottom}, {right, bottom}};

  DisplayList list;
  list.Add(static_cast<u8>(u32{GX_QUADS} | u32{GX_VTXFMT0}));
  list.Add(u16{kCorners});
  // Round the edge: top left, top right, bottom right, bottom left. In the order of the arrays the
  // quad would cross itself.
  for (const u32 corner : {0, 1, 3, 2}) {
    // Position, colour, texture coordinates: the order in which the graphics chip expects the
    // parts of a vertex.
    for (const f32 part : places[corner]) list.Add(std::bit_cast<u32>(part));
    if (quad.colors) list.Add(quad.colors->rgba[corner]);
    for (u32 i = 0; i < quad.textures; ++i) {
      // Four corners of 8 bytes make 32 for each texture. The bottom right corner of the second
      // one is at 32 + 24 = 56.
      const u32 at = quad.coordinates + i * 32 + corner * 8;
      list.Add(Memory::Read32(at));
      list.Add(Memory::Read32(at + 4));
    }
  }
  // With colours and one texture: 3 bytes of command and count, then 4 vertices of 8 + 4 + 8,
  // which is 83.
  const u32 size = static_cast<u32>(list.Bytes().size());
  if (TrySubmitRawDirectFifoDraw(list.Bytes().data(), size, GX_QUADS, GX_VTXFMT0, kCorners)) return;
  // The game has described other vertices. A list keeps what is too much or missing to itself.
  GXCallDisplayList(list.Bytes().data(), size);
}

u32 ReadModulatedLytColor(u32 address, u32 alpha) {
  const u32 rgba = Memory::Read32(address);
  // Multiplies before it divides, so the fraction isn't lost early: 200 with alpha 128 gives 25600
  // / 255 = 100. Alpha 255 changes nothing.
  return (rgba & ~0xFFu) | (rgba & 0xFF) * alpha / 255;
}

void DrawQuad(const GuestCall& call, u32 alpha) {
  Quad quad{call.Argument(0), call.Argument(1), call.Argument(2), call.Argument(3), {}};
  if (const u32 colors = call.Argument(4); colors != 0) {
    quad.colors.emplace();
    for (u32 i = 0; i < kCorners; ++i) {
      quad.colors->rgba[i] = ReadModulatedLytColor(colors + i * 4, alpha);
    }
  }
  EmitLytDrawQuad(quad);
}

}  // namespace

void nw4r__lyt__detail__DrawQuad_800847c0(CpuContext* context) {
  DrawQuad(GuestCall(context), 255);
}

void nw4r__lyt__detail__DrawQuad_80084d20(CpuContext* context) {
  const GuestCall call(context);
  // Only the low byte of the sixth argument counts.
  DrawQuad(call, call.Argument(5) & 0xFF);
}
