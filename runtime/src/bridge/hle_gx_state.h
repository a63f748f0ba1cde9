// What the command decoder knows of the game's vertices, and the bytes it has not decoded yet.
//
// Threads: whoever decodes, one at a time: the GX consumer, or a host thread that holds
// GxGpuThread::Lock. Only inDraw may be asked without it.
#pragma once

#include <array>
#include <vector>

#include "gx/gx_enums.h"
#include "ochre/state/vertex_records.h"
#include "platform/types.h"

using ochre::gx::VtxAttrFmt;

inline constexpr u32 kNoAttribute = 255;

struct HleGxState {
  struct Array {
    u32 base;    // guest address, 0: none
    u32 stride;  // bytes
    bool operator==(const Array&) const = default;
  };
  using AttributeFormats = std::array<VtxAttrFmt, GX_VA_MAX_ATTR>;

  HleGxState();

  // The first attribute of a vertex becomes the next one to read; kNoAttribute when there is none.
  u32 ResetVertex();
  // The first enabled attribute behind this one, or kNoAttribute.
  u32 NextEnabledAttr(int attribute) const;

  // ---- Layout. Every change also raises the generation.
  std::array<u32, GX_VA_MAX_ATTR> vtxDesc{};  // GXAttrType by GXAttr
  std::array<AttributeFormats, GX_MAX_VTXFMT> vtxAttrFmt;
  bool vtxStateDirty = true;
  u32 vtxStateGeneration = 0;
  std::array<Array, 25> arrays{};  // by GXAttr; the last four hold matrices and lights

  // ---- A draw that is read vertex by vertex, because its vertices hold indices.
  u32 drawFormat = 0;
  u32 drawPrimitive = GX_TRIANGLES;
  u32 drawVerticesLeft = 0;
  bool inDraw = false;     // its header was read
  bool drawBegun = false;  // the renderer knows of it
  // Where reading stopped: the attribute, and how many of its components are in.
  u32 attrCursor = kNoAttribute;
  u32 compIndex = 0;
  std::array<f32, 9> compFloat{};
  std::array<u32, 9> compRaw{};

  // ---- Bytes that wait for the rest of their packet.
  const u8* Pending() const { return fifoStorage.data() + fifoReadOffset; }
  void ConsumePending(u64 bytes) {
    fifoPendingBytes -= bytes;
    fifoReadOffset = fifoPendingBytes == 0 ? 0 : fifoReadOffset + bytes;
  }
  std::vector<u8> fifoStorage;
  u64 fifoReadOffset = 0;
  u64 fifoPendingBytes = 0;
};

// Never destroyed: the consumer thread may outlive main.
extern HleGxState& g_hleGxState;
