// The command stream: the console's FIFO format, extended by one opcode for host operations.
//
// A stream is a plain sequence of commands without framing; zero bytes are padding. Multi-byte
// fields are big-endian, except in display lists that their caller declares little-endian. Vertex
// bytes pass through unchanged.
#pragma once

#include "platform/types.h"

namespace ochre::gx::fifo {

// Opcodes; the low three bits belong to the command only where a comment says so.
enum Opcode : u8 {
  kOpNop = 0x00,
  kOpLoadCp = 0x08,          // u8 address, u32 value
  kOpLoadXf = 0x10,          // u32 (words - 1) << 16 | address, words
  kOpLoadIndexedXfA = 0x20,  // u32 index << 16 | (words - 1) << 12 | address; A-D: four arrays
  kOpLoadIndexedXfB = 0x28,
  kOpLoadIndexedXfC = 0x30,
  kOpLoadIndexedXfD = 0x38,
  kOpCallDisplayList = 0x40,  // u32 address, u32 size; never followed
  kOpInvalidateVertexCache = 0x48,
  kOpOchre = 0x50,      // u16 subcommand, payload
  kOpLoadBp = 0x61,     // u32 address << 24 | value
  kOpDrawFirst = 0x80,  // primitive | vertex format; u16 count, vertices
  kOpDrawLast = 0xBF,
};
inline constexpr u8 kOpcodeMask = 0xF8;

// Host operations. Host pointers are u64.
enum Subcommand : u16 {
  kSubRenderViewport = 0x0001,  // f32 left, top, width, height, near, far
  kSubRenderScissor = 0x0002,   // s32 x, y, width, height
  kSubArrayBase = 0x0010,       // + array (0-15); u64 pointer, u32 size, u8 little-endian
  kSubArrayBaseLast = 0x001F,
  kSubPushDebugGroup = 0x0020,  // string: u16 length, bytes
  kSubPopDebugGroup = 0x0021,
  kSubInsertDebugMarker = 0x0022,  // string
  // u8 map, u64 texels, u32 width, height, format, palette slot, u8 mipmapped, u32 id, generation
  kSubBindTexture = 0x0030,
  // u8 slot, u64 entries, u32 format, u16 count, u32 id, version
  kSubBindTlut = 0x0031,
  kSubEvictTexture = 0x0032,      // u32 id
  kSubEvictTlut = 0x0033,         // u32 id
  kSubEvictCopyTexture = 0x0034,  // u64 destination
  kSubInvalidateTextures = 0x0035,
  kSubHostCallback = 0x0040,  // u32 id, u32 size, payload
};

// CP registers.
inline constexpr u8 kCpMatrixIndexA = 0x30;
inline constexpr u8 kCpMatrixIndexB = 0x40;
inline constexpr u8 kCpVertexDescriptorLow = 0x50;
inline constexpr u8 kCpVertexDescriptorHigh = 0x60;
inline constexpr u8 kCpVertexFormatA = 0x70;  // + vertex format, as B and C
inline constexpr u8 kCpVertexFormatB = 0x80;
inline constexpr u8 kCpVertexFormatC = 0x90;
inline constexpr u8 kCpArrayBase = 0xA0;  // refused: arrays are host memory here
inline constexpr u8 kCpArrayStride = 0xB0;

// BP registers of the texture maps: groups of four, for maps 0-3 from 0x80 and maps 4-7 from 0xA0.
enum class TexMapRegister : u32 { Mode0, Mode1, Image0, Image1, Image2, Image3, Palette };
constexpr u32 tex_map_register(TexMapRegister group, u32 map) {
  return 0x80 + (map >= 4 ? 0x20 : 0) + static_cast<u32>(group) * 4 + (map & 3);
}

// XF registers.
inline constexpr u16 kXfRegisters = 0x1000;  // below: matrices and lights
inline constexpr u16 kXfVertexContents =
    0x1008;  // colours, normals, texture coordinates of a vertex
inline constexpr u16 kXfNumChans = 0x1009;
inline constexpr u16 kXfAmbientColor0 = 0x100A;
inline constexpr u16 kXfMaterialColor0 = 0x100C;
inline constexpr u16 kXfChannelControl0 = 0x100E;
inline constexpr u16 kXfDualTex = 0x1012;
inline constexpr u16 kXfMatrixIndexA = 0x1018;
inline constexpr u16 kXfMatrixIndexB = 0x1019;
inline constexpr u16 kXfViewport = 0x101A;    // scale x, y, z, offset x, y, z
inline constexpr u16 kXfProjection = 0x1020;  // six parameters, then the type
inline constexpr u16 kXfNumTexGens = 0x103F;
inline constexpr u16 kXfTexGen0 = 0x1040;
inline constexpr u16 kXfPostTexGen0 = 0x1050;

// The hardware counts viewport and scissor coordinates from here.
inline constexpr s32 kCoordinateBias = 342;

}  // namespace ochre::gx::fifo
