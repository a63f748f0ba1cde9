// Calls a function that the game gave to be told of something.
//
//   CallBack(callback, result, fileInfo);
//
// It runs on registers of its own, and threads that it wakes run later: the host's frames lie below
// it. Nothing happens for 0, or where the game has no function. Main thread.
#pragma once

#include "guest_dispatch.h"
#include "os/guest_handlers.h"

inline void CallBack(u32 function, u32 first, u32 second = 0) {
  if (function == 0 || !ResolveCpuTargetInfo(function)) return;
  GuestInterruptCallbackContext callback;
  const DeferredGuestCallbacks deferred;
  callback.Context()->gpr[3] = first;
  callback.Context()->gpr[4] = second;
  InvokeIndirectCpu(function, callback.Context());
}
