// The operating-system library, as the game's code calls it.
//
// Most functions take the caller's registers (null: the persistent context), find their arguments
// in r3 upwards and leave their result there. The others take the console's own parameters as plain
// values, pointers as guest addresses.
//
// Threads: main thread, which runs all guest threads.
#pragma once

#include "cpu_context.h"

extern "C" {

// ---- Ends of the game. None returns; each leaves its text on standard error, and all but a reset
// and an exit with status 0 a crash file and a popup.
[[noreturn]] void OSFatal_HLE_801a4ec4(CpuContext* context);  // two colours, message
[[noreturn]] void PPCHalt_8012E5A4();
[[noreturn]] void OS__Panic_801A2660_Cpu(CpuContext* context);  // source file, line, message
[[noreturn]] void OSResetSystem();
[[noreturn]] void Exit_801AE58C(int status);

}  // extern "C"
