#include "ochre/shader/shader_library.h"

namespace ochre::gx {

// Offsets are in bytes; `le` says that the bytes are little-endian already.
// tev_overflow_* round before they wrap: the register value -768 comes back as -768.00006 and would
// otherwise become 256.
const std::string_view kShaderLibrary = R"wgsl(
fn bswap32(v: u32, le: bool) -> u32 {
  let swapped = (v << 24u) | ((v & 0xff00u) << 8u) | ((v >> 8u) & 0xff00u) | (v >> 24u);
  return select(swapped, v, le);
}
fn bswap16(v: u32, le: bool) -> u32 {
  return select(((v & 0xffu) << 8u) | ((v >> 8u) & 0xffu), v, le);
}
fn load_u8(p: ptr<storage, array<u32>>, off: u32) -> u32 {
  return ((*p)[off / 4u] >> ((off & 3u) * 8u)) & 0xffu;
}
fn load_u32_raw(p: ptr<storage, array<u32>>, off: u32) -> u32 {
  let lo = (*p)[off / 4u];
  let shift = (off & 3u) * 8u;
  if (shift == 0u) { return lo; }
  return (lo >> shift) | ((*p)[off / 4u + 1u] << (32u - shift));
}
fn load_u16(p: ptr<storage, array<u32>>, off: u32, le: bool) -> u32 {
  var v = (*p)[off / 4u] >> ((off & 3u) * 8u);
  if ((off & 3u) == 3u) { v = v | ((*p)[off / 4u + 1u] << 8u); }
  return bswap16(v & 0xffffu, le);
}
fn load_u24_raw(p: ptr<storage, array<u32>>, off: u32) -> u32 {
  let shift = (off & 3u) * 8u;
  var v = (*p)[off / 4u] >> shift;
  // The next word is read only when it is needed: this attribute may end at the binding boundary.
  if (shift > 8u) { v = v | ((*p)[off / 4u + 1u] << (32u - shift)); }
  return v & 0xffffffu;
}
fn load_u24(p: ptr<storage, array<u32>>, off: u32, le: bool) -> u32 {
  let v = load_u24_raw(p, off);
  return select(((v & 0xffu) << 16u) | (v & 0xff00u) | (v >> 16u), v, le);
}
fn load_u32(p: ptr<storage, array<u32>>, off: u32, le: bool) -> u32 { return bswap32(load_u32_raw(p, off), le); }
fn load_f32(p: ptr<storage, array<u32>>, off: u32, le: bool) -> f32 { return bitcast<f32>(load_u32(p, off, le)); }
fn raw_fetch_u8_1(p: ptr<storage, array<u32>>, off: u32) -> u32 { return load_u8(p, off); }
fn raw_fetch_u8_2(p: ptr<storage, array<u32>>, off: u32) -> vec2u {
  let v = load_u16(p, off, true);
  return vec2u(v & 0xffu, v >> 8u);
}
fn raw_fetch_u8_3(p: ptr<storage, array<u32>>, off: u32) -> vec3u {
  let v = load_u24_raw(p, off);
  return vec3u(v & 0xffu, (v >> 8u) & 0xffu, v >> 16u);
}
fn raw_fetch_u8_4(p: ptr<storage, array<u32>>, off: u32) -> vec4u {
  let v = load_u32_raw(p, off);
  return vec4u(v & 0xffu, (v >> 8u) & 0xffu, (v >> 16u) & 0xffu, v >> 24u);
}
fn raw_fetch_u16_1(p: ptr<storage, array<u32>>, off: u32, le: bool) -> u32 {
  return u32(load_u16(p, off, le));
}
fn raw_fetch_u16_2(p: ptr<storage, array<u32>>, off: u32, le: bool) -> vec2u {
  return vec2u(load_u16(p, off, le), load_u16(p, off + 2u, le));
}
fn raw_fetch_u16_3(p: ptr<storage, array<u32>>, off: u32, le: bool) -> vec3u {
  return vec3u(load_u16(p, off, le), load_u16(p, off + 2u, le), load_u16(p, off + 4u, le));
}
fn raw_fetch_u16_4(p: ptr<storage, array<u32>>, off: u32, le: bool) -> vec4u {
  return vec4u(load_u16(p, off, le), load_u16(p, off + 2u, le), load_u16(p, off + 4u, le), load_u16(p, off + 6u, le));
}
fn raw_fetch_f32_1(p: ptr<storage, array<u32>>, off: u32, le: bool) -> f32 {
  return f32(load_f32(p, off, le));
}
fn raw_fetch_f32_2(p: ptr<storage, array<u32>>, off: u32, le: bool) -> vec2f {
  return vec2f(load_f32(p, off, le), load_f32(p, off + 4u, le));
}
fn raw_fetch_f32_3(p: ptr<storage, array<u32>>, off: u32, le: bool) -> vec3f {
  return vec3f(load_f32(p, off, le), load_f32(p, off + 4u, le), load_f32(p, off + 8u, le));
}
fn raw_fetch_f32_4(p: ptr<storage, array<u32>>, off: u32, le: bool) -> vec4f {
  return vec4f(load_f32(p, off, le), load_f32(p, off + 4u, le), load_f32(p, off + 8u, le), load_f32(p, off + 12u, le));
}
fn fetch_u8_1(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> f32 {
  return f32(raw_fetch_u8_1(p, off)) / f32(1u << frac);
}
fn fetch_u8_2(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> vec2f {
  return vec2f(raw_fetch_u8_2(p, off)) / f32(1u << frac);
}
fn fetch_u8_3(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> vec3f {
  return vec3f(raw_fetch_u8_3(p, off)) / f32(1u << frac);
}
fn fetch_u8_4(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> vec4f {
  return vec4f(raw_fetch_u8_4(p, off)) / f32(1u << frac);
}
fn fetch_s8_1(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> f32 {
  return f32(((i32(raw_fetch_u8_1(p, off)) << 24u) >> 24u)) / f32(1u << frac);
}
fn fetch_s8_2(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> vec2f {
  return vec2f(((vec2i(raw_fetch_u8_2(p, off)) << vec2u(24u)) >> vec2u(24u))) / f32(1u << frac);
}
fn fetch_s8_3(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> vec3f {
  return vec3f(((vec3i(raw_fetch_u8_3(p, off)) << vec3u(24u)) >> vec3u(24u))) / f32(1u << frac);
}
fn fetch_s8_4(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> vec4f {
  return vec4f(((vec4i(raw_fetch_u8_4(p, off)) << vec4u(24u)) >> vec4u(24u))) / f32(1u << frac);
}
fn fetch_u16_1(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> f32 {
  return f32(raw_fetch_u16_1(p, off, le)) / f32(1u << frac);
}
fn fetch_u16_2(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> vec2f {
  return vec2f(raw_fetch_u16_2(p, off, le)) / f32(1u << frac);
}
fn fetch_u16_3(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> vec3f {
  return vec3f(raw_fetch_u16_3(p, off, le)) / f32(1u << frac);
}
fn fetch_u16_4(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> vec4f {
  return vec4f(raw_fetch_u16_4(p, off, le)) / f32(1u << frac);
}
fn fetch_s16_1(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> f32 {
  return f32(((i32(raw_fetch_u16_1(p, off, le)) << 16u) >> 16u)) / f32(1u << frac);
}
fn fetch_s16_2(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> vec2f {
  return vec2f(((vec2i(raw_fetch_u16_2(p, off, le)) << vec2u(16u)) >> vec2u(16u))) / f32(1u << frac);
}
fn fetch_s16_3(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> vec3f {
  return vec3f(((vec3i(raw_fetch_u16_3(p, off, le)) << vec3u(16u)) >> vec3u(16u))) / f32(1u << frac);
}
fn fetch_s16_4(p: ptr<storage, array<u32>>, off: u32, frac: u32, le: bool) -> vec4f {
  return vec4f(((vec4i(raw_fetch_u16_4(p, off, le)) << vec4u(16u)) >> vec4u(16u))) / f32(1u << frac);
}
fn fetch_f32_1(p: ptr<storage, array<u32>>, off: u32, le: bool) -> f32 { return raw_fetch_f32_1(p, off, le); }
fn fetch_f32_2(p: ptr<storage, array<u32>>, off: u32, le: bool) -> vec2f { return raw_fetch_f32_2(p, off, le); }
fn fetch_f32_3(p: ptr<storage, array<u32>>, off: u32, le: bool) -> vec3f { return raw_fetch_f32_3(p, off, le); }
fn fetch_f32_4(p: ptr<storage, array<u32>>, off: u32, le: bool) -> vec4f { return raw_fetch_f32_4(p, off, le); }
fn fetch_rgb565(p: ptr<storage, array<u32>>, off: u32, le: bool) -> vec4f {
  let v = load_u16(p, off, le);
  return vec4f(f32(v >> 11u) / 31.0, f32((v >> 5u) & 0x3fu) / 63.0, f32(v & 0x1fu) / 31.0, 1.0);
}
fn fetch_rgb8(p: ptr<storage, array<u32>>, off: u32, le: bool) -> vec4f {
  return vec4f(vec4u(raw_fetch_u8_3(p, off), 255u)) / 255.0;
}
fn fetch_rgbx8(p: ptr<storage, array<u32>>, off: u32, le: bool) -> vec4f { return fetch_rgb8(p, off, le); }
fn fetch_rgba4(p: ptr<storage, array<u32>>, off: u32, le: bool) -> vec4f {
  let v = load_u16(p, off, le);
  return vec4f(vec4u(v >> 12u, (v >> 8u) & 0xfu, (v >> 4u) & 0xfu, v & 0xfu)) / 15.0;
}
fn fetch_rgba6(p: ptr<storage, array<u32>>, off: u32, le: bool) -> vec4f {
  let v = load_u24(p, off, le);
  return vec4f(vec4u(v >> 18u, (v >> 12u) & 0x3fu, (v >> 6u) & 0x3fu, v & 0x3fu)) / 63.0;
}
fn fetch_rgba8(p: ptr<storage, array<u32>>, off: u32, le: bool) -> vec4f {
  return vec4f(raw_fetch_u8_4(p, off)) / 255.0;
}
fn tev_overflow_f32(in: f32) -> f32 {
  let byte_space = round(in * 255.0);
  return (byte_space - floor(byte_space / 256.0) * 256.0) / 255.0;
}
fn tev_overflow_vec3f(in: vec3f) -> vec3f {
  let byte_space = round(in * 255.0);
  return (byte_space - floor(byte_space / 256.0) * 256.0) / 255.0;
}
fn tev_overflow_vec4f(in: vec4f) -> vec4f {
  let byte_space = round(in * 255.0);
  return (byte_space - floor(byte_space / 256.0) * 256.0) / 255.0;
}
fn tev_s24_fixed_vec2i(in: vec2i) -> vec2i { return (in << vec2u(8u)) >> vec2u(8u); }
fn tev_byte_f32(in: f32) -> i32 { return i32(round(in * 255.0)); }
fn tev_byte_vec3f(in: vec3f) -> vec3i { return vec3i(round(in * 255.0)); }
fn tev_regular_i32(a: i32, b: i32, c: i32, d: i32, bias: i32, scale: u32, is_sub: bool) -> i32 {
  var d_part = d + bias;
  var lerp_part = (a << 8u) + (b - a) * (c + (c >> 7u));
  if (scale == 1u || scale == 2u) {
    d_part = d_part << scale;
    lerp_part = lerp_part << scale;
  }
  if (scale != 3u) { lerp_part = lerp_part + select(128, 127, is_sub); }
  let lerp = lerp_part >> 8u;
  let result = select(d_part + lerp, d_part - lerp, is_sub);
  return select(result, result >> 1u, scale == 3u);
}
fn tev_regular_f32(a: f32, b: f32, c: f32, d: f32, bias: i32, scale: u32, is_sub: bool) -> f32 {
  return f32(tev_regular_i32(tev_byte_f32(a), tev_byte_f32(b), tev_byte_f32(c), tev_byte_f32(d), bias, scale, is_sub)) / 255.0;
}
fn tev_regular_vec3f(a: vec3f, b: vec3f, c: vec3f, d: vec3f, bias: i32, scale: u32, is_sub: bool) -> vec3f {
  let ai = tev_byte_vec3f(a);
  let bi = tev_byte_vec3f(b);
  let ci = tev_byte_vec3f(c);
  let di = tev_byte_vec3f(d);
  return vec3f(
    f32(tev_regular_i32(ai.x, bi.x, ci.x, di.x, bias, scale, is_sub)),
    f32(tev_regular_i32(ai.y, bi.y, ci.y, di.y, bias, scale, is_sub)),
    f32(tev_regular_i32(ai.z, bi.z, ci.z, di.z, bias, scale, is_sub))) / 255.0;
}
)wgsl";

}  // namespace ochre::gx
