// Converts a caller's vertex values to the types that the vertex format declares, and writes them.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <type_traits>

#include "ochre/state/vertex_records.h"
#include "ochre/stream/stream_writer.h"

namespace ochre::gx {

// Floats are scaled by the fraction and rounded; integers are taken as they are. Both stop at the
// limits of the target.
template <class Target, class Source>
Target convert_component(Source value, u8 frac) {
  using Limits = std::numeric_limits<Target>;
  if constexpr (std::is_floating_point_v<Source>) {
    const f32 scaled = std::round(std::ldexp(value, frac));
    if (!(scaled > f32(Limits::min()))) return Limits::min();  // also for what is not a number
    return scaled < f32(Limits::max()) ? Target(scaled) : Limits::max();
  } else {
    return Target(std::clamp<s64>(value, Limits::min(), Limits::max()));
  }
}

template <class Source>
void write_component(GXCompType type, u8 frac, Source value) {
  switch (type) {
    case GX_U8: return fifo::write_u8(convert_component<u8>(value, frac));
    case GX_S8: return fifo::write_u8(u8(convert_component<s8>(value, frac)));
    case GX_U16: return fifo::write_u16(convert_component<u16>(value, frac));
    case GX_S16: return fifo::write_u16(u16(convert_component<s16>(value, frac)));
    default: return fifo::write_f32(f32(value));
  }
}

struct ColorBytes {
  u8 r, g, b, a;
};
void write_color(GXCompType type, ColorBytes color);

}  // namespace ochre::gx
