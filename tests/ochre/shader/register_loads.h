// Writes graphics state as the game would: through the registers of the command stream.
#pragma once

#include "ochre/state/gx_state.h"

namespace ochre::test {

// Encodes g_gxState into register loads, starts from fresh state and decodes them. Fails the test
// when the state comes out different, since then no register gives it. What is no register
// (viewports, the host's arrays) is carried over.
void LoadThroughRegisters();

}  // namespace ochre::test
