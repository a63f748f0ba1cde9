// The registers through which the game talks to the I/O processor.
//
// The game names a request in the message register and stores the execute bit: the request runs
// inside that store. Its reply is published when it is due and the game has acknowledged the one
// before; replies never overtake each other.
//
// Threads: main thread; the interrupt poll and KelvaneIpcWorkInFlight may be called often.
#pragma once

#include <optional>

#include "platform/types.h"

// 32-bit accesses of 0xCD000000 to 0xCD00000C and 0xCD000030. Nothing, or false: refused. Storing
// the execute bit runs the request; one that nobody serves throws Memory::AccessViolation.
std::optional<u32> ReadKelvaneIpcRegister(u32 address);
bool WriteKelvaneIpcRegister(u32 address, u32 value);

// Takes in finished disc reads, publishes due replies now and then, returns the control register.
u32 MemoryKelvaneIpcPollControl();

// A reply is queued or a disc read is under way: an idle guest must keep polling.
bool KelvaneIpcWorkInFlight();

// Turns a packet into the reply to its command, visible after the delay.
void QueueKelvaneIpcReply(u32 packet, u32 command, u64 delayMicros);
// Completes a request that was left pending.
void KELVANE_IOS_CompleteAsync(u32 packet, u32 result, u32 command);
