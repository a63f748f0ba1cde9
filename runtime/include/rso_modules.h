// The game's relocatable modules: code that the game loads from its disc at addresses of its own
// choice, bound to its translated functions on the first call into it.
//
// Module code never holds a load-dependent address; it asks for them here, naming its module and
// the nominal address. These calls throw std::runtime_error when the module is not bound.
// Guest CPU thread only.
#pragma once

#include "cpu_context.h"

// Runs the module function or branch thunk at this address. False when no module has one there.
bool KELVANE_RSO_TryInvoke(u32 guestAddress, CpuContext* context);

extern "C" {
u32 PPC_RsoRuntimeAddress(u32 module, u32 nominalAddress);
u32 PPC_RsoNominalAddress(u32 module, u32 runtimeAddress);
// The 16-bit immediate that the game's loader patched into an instruction: kind 1 sign-extended,
// kind 3 shifted into the high half.
u32 PPC_RsoReadImmediate(u32 module, u32 nominalAddress, u32 kind);
// Follows the branch that the game's loader patched in, out of the module.
void PPC_RsoImportCall(CpuContext* context, u32 module, u32 nominalAddress);
}
