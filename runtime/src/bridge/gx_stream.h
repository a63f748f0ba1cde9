// Effects of the game's commands that must come between the right draws.
//
// The renderer may decode its stream on a thread of its own. So each effect travels through that
// stream as a small record and is carried out at its place there; without such a thread that is at
// once. Host pointers point into guest memory, which stays.
#pragma once

#include "platform/types.h"

namespace KelvaneGxStream {

// Registers the callback that carries effects out. Once, before the renderer starts.
void Install();

// The game learns how far drawing has come.
struct PeToken {
  static constexpr u32 kId = 1;
  u16 token;
};

struct TexBind {
  static constexpr u32 kId = 2;
  const u8* texels;
  u32 width;
  u32 height;
  u32 format;  // GXTexFmt
  u8 map;
  bool mipmap;
};

struct TlutLoad {
  static constexpr u32 kId = 3;
  const u8* source;
  u32 tmemOffset;
  u32 bytes;
};

// Palettes of the textures that a draw may sample.
struct BindPalettes {
  static constexpr u32 kId = 4;
  u32 candidates;  // bit n: map n is colour-indexed
  u32 tluts[8];    // registers
  u8 formats[8];   // GXTexFmt
  u8 vertexFormat;
};

struct TexCopy {
  static constexpr u32 kId = 5;
  u8* destination;  // may be null
  u32 format;       // GXTexFmt
  u16 left, top, width, height;
  u16 copyWidth, copyHeight;
  bool halfScale;
  bool clear;
};

struct XfbCopy {
  static constexpr u32 kId = 6;
  u8* destination;
  s64 submitNanos;   // for the input latency
  u32 frameBuffer;   // guest address
  u32 visibleLines;  // 0: all
  u16 left, top, width, height;
  u16 copyWidth;
  bool clear;
};

void Send(u32 id, const void* record, u32 size);

// The decoding thread of the game's commands.
template <typename Record>
void Emit(const Record& record) {
  Send(Record::kId, &record, sizeof(Record));
}

// What happens at the record's place in the stream, on the renderer's decoding thread.
void Perform(const PeToken& record);
void Perform(const TexBind& record);
void Perform(const TlutLoad& record);
void Perform(const BindPalettes& record);
void Perform(const TexCopy& record);
void Perform(const XfbCopy& record);

}  // namespace KelvaneGxStream
