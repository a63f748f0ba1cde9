// The mail side of the host mixer, which plays the part of the sound processor's program.
//
// Threads: the register model calls with its own lock held, so that one always comes first. The
// completion hook runs on the mix worker.
#pragma once

#include "platform/types.h"

namespace AxDspHle {

// Starts the mixer and the sound stream for the uploaded program.
void InitKelvaneMicrocode(u32 fingerprint);
// The processor was reset: waits for the list being mixed and drops all mails. The worker may be
// inside the completion hook, waiting for the caller's lock: this must not wait for the hook.
void Stop();

void SendMailToDSP(u32 mail);
bool CheckMailFromDSP();
u32 ReadMailFromDSP();

// Called after each command list whose replies are ready.
void SetMixCompletionHook(void (*hook)());

void ShutdownMixWorker();

}  // namespace AxDspHle
