// The mail side of the host mixer, which plays the part of the sound processor's program.
//
// Threads: the register model calls with its own lock held, so that one always comes first, then
// the mail side's, then the worker's. The completion hook runs on the mix worker, without any of
// them.
#pragma once

#include "platform/types.h"

namespace AxDspHle {

// The two answers to a command list: one for each frame of output, then one for the list.
inline constexpr u32 kDspSync = 0xDCD10004;
inline constexpr u32 kDspYield = 0xDCD10002;

// The game's sound program, by the hash of its bytes; the mixer stands for no other.
inline constexpr u32 kGameProgram = 0x347112BA;

// Starts the mixer and the sound stream for the uploaded program.
void InitKelvaneMicrocode(u32 fingerprint);
// The processor was reset: waits for the list being mixed and drops all mails. The worker may be
// inside the completion hook, waiting for the caller's lock: this must not wait for the hook.
void Stop();

// Throws std::runtime_error for a mail or a command list that the program wouldn't understand.
void SendMailToDSP(u32 mail);
bool CheckMailFromDSP();
u32 ReadMailFromDSP();  // without a new mail: the last one, with the top bit clear

// Called after each command list whose replies are ready.
void SetMixCompletionHook(void (*hook)());

// Whether later lists are mixed on the worker. Any thread.
void SetMixWorkerEnabled(bool enabled);
// Waits for the list being mixed; the second only when it writes to this range. Main thread.
void JoinMixWorker();
void JoinMixWorkerIfWriting(u32 address, u32 length);

}  // namespace AxDspHle
