/*
 * Switches guest threads by saving registers to a record in guest memory and loading them from
 * another. SwitchTo saves the running thread and calls LoadContext, which lets the OS layer change
 * host stacks and then fills the registers from the record. CreateThread writes a record in the
 * same layout, so a first start and a later return take the same path. Run supplies what they rely
 * on: a host thread with a scheduler fiber, a register context, and the word that names the
 * running thread.
 */
#include "small_guest.h"

#include <exception>
#include <thread>

#include "cpu_context_scope.h"
#include "guest_memory.h"
#include "os/guest_fiber_manager.h"
#include "os/guest_handlers.h"
#include "os/host_context.h"
#include "os_hooks.h"
#include "translated_function_registry.h"

namespace {

constexpr u32 kThreadExit = 0x80012120;

void LoadContext(CpuContext* context) {
  if (OS_HLE_ShouldDeferKelvaneScheduler()) return;
  // Other threads may run before this returns, so the record is looked up and its registers are
  // loaded only afterwards.
  OS_HLE_KelvaneTransferContext(context);
  OS_HLE_TraceKelvaneContextLoad(context);
  const u32 record = context->gpr[3];
  context->gpr[1] = Memory::Read32(record + 0x04);
  for (u32 i = 13; i < 32; ++i) context->gpr[i] = Memory::Read32(record + i * 4);
  context->lr = Memory::Read32(record + 0x84);
  context->srr0 = Memory::Read32(record + 0x198);
  context->msr = context->srr1 = Memory::Read32(record + 0x19C);
  context->gpr[3] = Memory::Read32(record + 0x0C);
}

void ExitThread(CpuContext* context) { SmallGuest::SwitchTo(context, SmallGuest::kMainThread); }

const SmallGuest::Function s_functions[] = {{0x804E01C4, LoadContext}, {kThreadExit, ExitThread}};

}  // namespace

namespace SmallGuest {

Function::Function(u32 guestAddress, TranslatedFunction function) {
  TranslatedFunctionInfo info;
  info.guestAddress = guestAddress;
  info.hostEntry = info.invoke = function;
  TranslatedFunctionRegistry::Register(info);
}

void Run(const std::function<void(CpuContext*)>& mainThread) {
  // An exception that left the host thread's function would end the program, so it is kept here
  // and thrown again after the join.
  std::exception_ptr failure;
  std::thread([&] {
    HostContext::Fiber* scheduler = nullptr;
    HostContext::InitializeScheduler(&scheduler);
    CpuContext context{};
    context.gpr[1] = 0x81700000;
    context.msr = kMsrExternalInterrupts;
    // SwitchTo reads this word to find the record to save to, so it must be set before the first
    // switch.
    Memory::Write32(kRunningThreadWord, kMainThread);
    const CpuContextScope scope(&context);
    try {
      mainThread(&context);
    } catch (...) {
      failure = std::current_exception();
    }
  }).join();
  if (failure) std::rethrow_exception(failure);
}

void CreateThread(u32 record, u32 entry, u32 argument, u32 stackTop) {
  Memory::Write32(record + 0x04, stackTop);
  Memory::Write32(record + 0x0C, argument);
  // A thread function that returns goes to ExitThread, which switches to the main thread.
  Memory::Write32(record + 0x84, kThreadExit);
  Memory::Write32(record + 0x198, entry);
  Memory::Write32(record + 0x19C, kMsrExternalInterrupts);
}

void SwitchTo(CpuContext* context, u32 record) {
  const u32 running = Memory::Read32(kRunningThreadWord);
  Memory::Write32(running + 0x04, context->gpr[1]);
  // The thread will find 1 in r3 when it continues.
  Memory::Write32(running + 0x0C, 1);
  for (u32 i = 13; i < 32; ++i) Memory::Write32(running + i * 4, context->gpr[i]);
  Memory::Write32(running + 0x84, context->lr);
  Memory::Write32(running + 0x198, 0x804E6CD4);
  Memory::Write32(running + 0x19C, context->msr);
  // Written only after the old thread is saved, since its record was found through the first of
  // these words.
  Memory::Write32(kRunningThreadWord, record);
  Memory::Write32(kCurrentOsContextWord, record);
  context->gpr[3] = record;
  LoadContext(context);
}

}  // namespace SmallGuest
