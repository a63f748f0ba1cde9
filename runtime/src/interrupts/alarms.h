// Fires the alarms of the game's own queue from host code that waits outside guest code.
//
// The queue and the records belong to the game; its own routine re-arms periodic alarms. Beside
// alarms, each pass delivers finished network requests and the callbacks of the NAND.
//
// Threads: main thread.
#pragma once

#include <optional>

#include "cpu_context.h"

namespace OsHleInternal {
// Fires up to maxCount due alarms on this context, earliest first. True when anything was done.
// An alarm handler that comes here again gets false.
bool ProcessAlarmQueue(CpuContext* context, s32 maxCount);

// Ticks of 60.75 MHz.
u64 ReadTimeBase();
// The game's clock: the time base plus the game's own offset.
u64 ReadSystemTime();

// The alarm that is due first, and when, by that clock. Nothing when the queue is empty.
struct NextAlarm {
  u32 address;
  u64 fireTime;
};
std::optional<NextAlarm> FindNextAlarm();

// Lets the game's own decrementer handler fire the first alarm when it is due, as the console does
// between two instructions. Not inside another handler.
void FireDueAlarm(const CpuContext& interrupted);
}  // namespace OsHleInternal

// The same on a copy of the current context, when there is one and interrupts are on.
void OS_HLE_ProcessAlarmsDeferred(s32 maxCount);
