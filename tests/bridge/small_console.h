// The bridge between guest memory and a renderer in a window that only the test sees, for tests and
// measurements.
//
// The commands of test::CommandBytes go through the game's own stores.
#pragma once

#include <span>

#include "tests/ochre/support/command_bytes.h"
#include "tests/ochre/support/test_renderer.h"

namespace small_console {

// Guest memory and the renderer, once for the process. With OXBARROW_OCHRE_DECODE_THREAD the
// renderer decodes on a thread of its own.
test::TestRenderer& Start(const test::TestRenderer::Options& options = {});

// Memory, registers and decoder as after power-on, with a picture of 528 lines.
void Reset();
// Where the game's own library puts it: a FIFO in memory that the graphics processor follows.
void LinkFifo();

// Stores commands as translated code does.
void Store(std::span<const u8> commands);
// Fills the last burst and waits until everything is decoded.
void Finish();
// Ends the frame as if it had been shown.
void EndFrame();

// The registers that copy the whole frame buffer to a screen buffer.
test::CommandBytes& CopyToScreen(test::CommandBytes& commands, u32 guestAddress);

}  // namespace small_console
