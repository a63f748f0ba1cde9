// Switched traces of the game's command stream, for finding out what it draws.
//
//   OXBARROW_TRACE_KELVANE_FIFO       every value that is decoded
//   OXBARROW_TRACE_KELVANE_FONT_FIFO  the values behind the binding of the font's texture
//   OXBARROW_TRACE_KELVANE_MII        viewport loads, with the code that made them
//   OXBARROW_DUMP_FONT_TEXTURE        a path prefix: the font's texels, palette and first draws
//
// Threads: the decoding one.
#pragma once

#include "platform/types.h"

namespace GxStream {

bool TracesActive();  // some value may be traced
void NoteValue(u32 value, u32 width);
void NoteXfLoad(const u8* packet);
void NoteRawDraw(const u8* packet, u32 packetBytes, u32 vertices);

// The font has a size of its own among the game's textures.
void NoteTextureBind(u32 width, u32 height);
// Both throw std::runtime_error when a file cannot be written.
void DumpFontDraw(const u8* packet, u32 packetBytes, u32 vertices);
void DumpFontTexture(u32 image0, u32 image3, const u8* palette, u32 paletteFormat, u32 entries);

}  // namespace GxStream
