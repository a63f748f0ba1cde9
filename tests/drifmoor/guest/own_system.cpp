/*
 * Builds the game's first thread by hand and has the library create all others. StartOwnSystem has
 * to run before StartThread, because it sets r13, and InitialiseContext copies r2 and r13 from the
 * running registers into each new record.
 */
#include "own_system.h"

#include "drifmoor/os/functions.h"
#include "drifmoor/os/os_records.h"
#include "program.h"

namespace {

constexpr u32 kStacks = 0x80700000;  // 64 KiB each
constexpr u32 kStackSize = 0x10000;
constexpr u32 kInterruptsAndTranslation = 0x9032;

// Prepares a record (r3) to start at r4 on the stack r5.
void InitialiseContext(CpuContext* context) {
  const OSContext record{context->gpr[3]};
  for (u32 i = 0; i < 32; ++i) record.Gpr(i) = 0;
  for (u32 i = 0; i < 8; ++i) record.Gqr(i) = 0;
  record.Gpr(1) = context->gpr[5];
  record.Gpr(2) = context->gpr[2];
  record.Gpr(13) = context->gpr[13];
  record.Srr0() = context->gpr[4];
  record.Srr1() = kInterruptsAndTranslation;
  OS__ClearContext_801a2098(record.address);
}

// Gives back what a thread (r3) that ended still owns.
void UnlockAllMutexes(CpuContext* context) {
  const GuestList owned = OSThread{context->gpr[3]}.OwnedMutexes();
  while (owned.Head() != 0) {
    const OSMutex mutex{owned.Head()};
    // The list moves on before anyone is woken, so its head no longer names a mutex that is
    // already free.
    owned.Head() = mutex.NextOwned();
    mutex.Owner() = 0;
    mutex.LockCount() = 0;
    Call(OSWakeupThread_HLE_801aaaa4, {mutex.Waiters().address});
  }
  owned.Tail() = 0;
}

const GuestFunction kFunctions[] = {{0x801A20BC, "initialise_context", InitialiseContext},
                                    {0x801A8088, "unlock_all_mutexes", UnlockAllMutexes}};

}  // namespace

void StartOwnSystem() {
  g_currentCpuContext->gpr[13] = kSmallData;
  const OSThread thread = kDefaultThread;
  thread.State() = kThreadRunning;
  thread.Priority() = 16;
  thread.BasePriority() = 16;
  kActiveThreads.Head() = thread.address;
  kActiveThreads.Tail() = thread.address;
  kCurrentThread = thread.address;
  OS__SetCurrentContext_801a1e70(thread.address);
  OSEnableInterrupts();
}

void StartThread(u32 record, u32 start, u32 argument, s32 priority) {
  // Stacks grow down, so this is the upper end. Record 0x80D01400 gives 5 + 1 = 6 and thus
  // 0x80760000. Records that lie a multiple of 0x10000 apart would share a stack.
  const u32 stack = kStacks + (record / 0x400 % 64 + 1) * kStackSize;
  Call(OSCreateThread_HLE_801a9e84,
       {record, start, argument, stack, kStackSize, static_cast<u32>(priority), 0});
  // A created thread stays suspended until it is resumed.
  Call(OSResumeThread_HLE_801aa58c, {record});
}
