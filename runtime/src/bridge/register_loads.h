// Register loads of the command stream that the decoder itself must understand: the layout of
// vertices and the arrays they point into.
//
// Threads: the decoding one.
#pragma once

#include "gx/gx_enums.h"
#include "platform/types.h"

namespace GxCpDecode {

// One load of the command processor, into g_hleGxState. Unknown registers do nothing.
void ApplyCpRegWrite(u8 address, u32 value);

}  // namespace GxCpDecode

namespace GxStream {

// Points the renderer at the guest array that an indexed load (opcodes 0x20 to 0x3F) is about to
// read. False: there is none, and the renderer keeps what it had.
bool ApplyIndexedXfArrayForPacket(u8 opcode, u32 word);

// Of a draw's opcode, whatever its vertex format.
GXPrimitive OpcodeToGXPrimitive(u8 opcode);

}  // namespace GxStream
