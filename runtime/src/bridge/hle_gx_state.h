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

struct HleGxState {
  struct Array {
    u32 base;    // guest address, 0: none
    u32 stride;  // bytes
    bool operator==(const Array&) const = default;
  };
  using AttributeFormats = std::array<VtxAttrFmt, GX_VA_MAX_ATTR>;

  HleGxState();

  // ---- Layout. Every change also raises the generation.
  std::array<u32, GX_VA_MAX_ATTR> vtxDesc{};  // GXAttrType by GXAttr
  std::array<AttributeFormats, GX_MAX_VTXFMT> vtxAttrFmt;
  u32 vtxStateGeneration = 0;
  std::array<Array, 25> arrays{};  // by GXAttr; the last four hold matrices and lights

  // ---- A draw whose vertices hold indices.
  u32 drawFormat = 0;
  u32 drawPrimitive = GX_TRIANGLES;
  u32 drawVerticesLeft = 0;
  bool inDraw = false;  // its header was read, not yet its vertices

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
