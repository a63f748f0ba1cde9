// The engine's background thread: takes tasks from its queue and runs them one by one.
#include <cstdio>

#include "drifmoor/engine/functions.h"
#include "drifmoor/engine/movie_prepare.h"
#include "drifmoor/guest_call.h"
#include "drifmoor/guest_field.h"
#include "drifmoor/os/functions.h"
#include "guest_dispatch.h"

namespace {

struct TaskThread {
  // From 0x0C these bytes end at 0x58, just behind the reply queue.
  static constexpr u32 kFirstByte = 0x0C, kBytes = 0x4C;  // of what is used here
  u32 address;

  u32 Queue() const { return address + 0x0C; }
  Field<u32> Current() const { return {address + 0x48}; }  // 0: idle
  Field<u32> ReplyQueue() const { return {address + 0x54}; }
};

struct Task {
  static constexpr u32 kBytes = 24;
  u32 address;

  Field<u32> Function() const { return {address}; }
  Field<u32> Argument() const { return {address + 0x04}; }
  Field<u32> Reply() const { return {address + 0x08}; }
  Field<u32> Callback() const { return {address + 0x14}; }
  bool Exists() const { return address != 0 && Memory::Contains(address, kBytes); }
  // Argument and reply stay.
  void Clear() const {
    for (const u32 word : {0x00, 0x0C, 0x10, 0x14}) Memory::Write32(address + word, 0);
  }
};

void Invoke(CpuContext* context, u32 function, u32 argument) {
  context->gpr[3] = argument;
  InvokeIndirectCpu(function, context);
}

// The next message, in a slot below the thread's stack. False: there is no room for it.
bool Receive(CpuContext* context, TaskThread thread, Task& task) {
  constexpr u32 kSlot = 0x20, kMayWait = 1;
  const u32 slot = context->gpr[1] - kSlot;
  // The first check keeps the subtraction from wrapping when the stack pointer is tiny.
  if (context->gpr[1] <= kSlot || !Memory::Contains(slot, 4)) return false;
  context->gpr[3] = thread.Queue();
  context->gpr[4] = slot;
  // With an empty queue the guest thread sleeps in the receive call, so the loop doesn't spin.
  context->gpr[5] = kMayWait;
  OS__ReceiveMessage_HLE_801a7424(context);
  task.address = Memory::Read32(slot);
  return true;
}

void Answer(CpuContext* context, u32 queue, u32 reply) {
  if (queue == 0) return;
  context->gpr[3] = queue;
  context->gpr[4] = reply;
  // 0: don't wait. When the queue is full, the reply is dropped and the thread goes on.
  context->gpr[5] = 0;
  OS__SendMessage_HLE_801a735c(context);
}

}  // namespace

void TaskThread_run_HLE_80242d7c(CpuContext* context) {
  const GuestCall call(context);
  CpuContext* const registers = g_currentCpuContext;
  const TaskThread thread{call.Argument(0)};
  if (!Memory::Contains(thread.address + thread.kFirstByte, thread.kBytes)) return;
  // The formats for packed loads and stores that compiled game code relies on: 4 to 7 are u8, u16,
  // s8 and s16, unscaled. Register 2 gets 0x00040004, one half for loads and one for stores.
  for (const u32 i : {2, 3, 4, 5}) registers->gqr[i] = (i + 2) << 16 | (i + 2);

  // Ends only when there is no room for the slot, which is what the line behind the loop reports.
  for (Task task{0}; Receive(registers, thread, task);) {
    thread.Current() = task.Exists() ? task.address : 0;
    // A message that is no task in memory gets no answer.
    if (!task.Exists()) continue;
    // Taken out before the task runs, because its function may write over the record.
    const u32 function = task.Function(), reply = task.Reply(), callback = task.Callback();
    if (function == kMoviePrepareTask) {
      PrepareMovie(registers, task.Argument());
    } else if (function != 0) {
      Invoke(registers, function, task.Argument());
    }
    // The function may have cleared the current task, and then the callback is left out. The
    // argument is read afresh, so the callback sees what the function put there.
    if (const u32 current = thread.Current(); callback != 0 && current != 0) {
      Invoke(registers, callback, Task{current}.Argument());
    }
    // Sent after function and callback, so whoever waits for the reply finds both done.
    Answer(registers, thread.ReplyQueue(), reply);
    thread.Current() = 0;
    if (task.Exists()) task.Clear();
  }
  std::fprintf(stderr, "[hle] TaskThread_run: invalid guest stack scratch for task thread 0x%x\n",
               thread.address);
}
