// Splits the game's command stream into packets and carries them out: register loads, display
// lists, draws. A packet may arrive in any number of pieces.
//
// Threads: the decoding one.
#pragma once

#include "platform/types.h"

namespace GxStream {

// Called again from inside a packet, it only takes the bytes; the outer call decodes them.
// Throws std::length_error when more than 16 MiB wait for the end of their packet.
void DecodeCommands(const u8* bytes, u64 count);

// Forgets a partly received packet, an open draw, and the renderer frame they were meant for.
void ResetDecoder();

}  // namespace GxStream
