// The sound processor's side of its mailbox, played by a host mixer.
//
// This game's library sends mails by function calls, so no register is involved, and it has other
// versions of the sound program than Kelvane. What the program wouldn't understand is
// ignored. Lists are mixed at once: when the mail with their address returns, the sound is there.
//
// Threads: main thread.
#pragma once

#include "cpu_context.h"

namespace TaskMails {

void Start();
void Stop();
// The program's version decides how its lists and voices are laid out. By the bytes of the program.
void ChooseProgram(u32 program, u32 length);

void Send(u32 mail);
bool Waiting();
u32 Take();  // without a new mail: the last one, with the top bit clear

// Tells the running task of each list that is done. When guest code may run.
void ServiceDeferredCallbacks(CpuContext* context);

}  // namespace TaskMails
