// Delivery of the devices' interrupts to the game's handlers.
#include "interrupts/interrupts.h"

#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>

#include "audio/dsp_registers.h"
#include "cpu_context_scope.h"
#include "os/guest_handlers.h"
#include "os_hooks.h"
#include "tests/interrupts/console_registers.h"
#include "tests/interrupts/device_doubles.h"
#include "tests/os/small_guest.h"

namespace {

constexpr u32 kHandlerTable = 0x80003040;
constexpr u32 kIpcHandler = 0x805041B0;
constexpr u32 kDspHandler = 0x804C5514;
constexpr u32 kAidHandler = 0x804BEAB0;
constexpr u32 kOsContext = 0x80621C00;

// What the handlers did; a test may add to it.
std::function<void(CpuContext*)> s_handler;
u32 s_calls = 0;
CpuContext s_seen;

// Keeps a copy of the context as the handler received it, before anything changes it. The 0xDEAD
// in r3 and r31 would show up in the interrupted context if the handler ran on that one directly.
void CountCall(CpuContext* context) {
  ++s_calls;
  s_seen = *context;
  if (s_handler) s_handler(context);
  context->gpr[3] = context->gpr[31] = 0xDEAD;
}

void HandleIpc(CpuContext* context) {
  CountCall(context);
  // Leaves 0x30 in the control register, so the next waiting reply can be published.
  Memory::Write32(0xCD000004, 0x34);  // acknowledges the reply
}
void HandleDsp(CpuContext* context) {
  CountCall(context);
  // Writing a 1 to the mail bit acknowledges it; 0x0100 is written along, since the store would
  // otherwise drop what the tests set there.
  Memory::Write16(0xCC00500A, 0x0100 | kDspMailInterrupt);
  Memory::Read16(0xCC005006);
}
void HandleAid(CpuContext* context) {
  CountCall(context);
  Memory::Write16(0xCC00500A, 0x0010 | kDspAudioDmaInterrupt);
}

const SmallGuest::Function s_functions[] = {
    {kIpcHandler, HandleIpc}, {kDspHandler, HandleDsp}, {kAidHandler, HandleAid}};

// Starts with interrupts on, the three handlers in slots 5, 7 and 27, the client ready and an OS
// context set. The I/O control register starts at 0, so tests that expect replies set it to 0x30
// themselves.
class Interrupts : public ConsoleRegisters {
 protected:
  void SetUp() override {
    ConsoleRegisters::SetUp();
    g_devices = DeviceDoubles();
    s_calls = 0;
    s_handler = nullptr;
    context_.gpr[1] = 0x81700000;
    context_.gpr[31] = 31;
    context_.msr = kMsrExternalInterrupts;
    Memory::Write32(0x8067E4D0, kHandlerTable);
    Memory::Write32(kHandlerTable + 27 * 4, kIpcHandler);
    Memory::Write32(kHandlerTable + 7 * 4, kDspHandler);
    Memory::Write32(kHandlerTable + 5 * 4, kAidHandler);
    Memory::Write32(0x8067E848, 1);  // the game's client is ready
    Memory::Write32(kCurrentOsContextWord, kOsContext);
  }

  void Poll(int times) {
    for (int i = 0; i < times; ++i) OS_HLE_PollPendingKelvaneIpcInterrupt(&context_, 0x80004000);
  }
  // The target that makes each poll a full one.
  void PollNow() { OS_HLE_PollPendingKelvaneIpcInterrupt(&context_, 0x804E6D20); }

  CpuContext context_{};
};

TEST_F(Interrupts, EveryEighthPollDelivers) {
  Poll(8);  // whatever the count was, the eighth of the following is the next full one
  g_devices.ipcControl = 0x30;
  // Finds the place in the count of eight: the poll that delivers was a full one. The reply count
  // is set to 1 each time rather than raised, so no replies pile up. From here seven polls do
  // nothing and the eighth delivers.
  while (s_calls == 0) {
    g_devices.ipcReplies = 1;
    Poll(1);
  }
  g_devices.ipcReplies = 1;
  Poll(7);
  EXPECT_EQ(s_calls, 1u);
  PollNow();
  EXPECT_EQ(s_calls, 2u) << "full, and not counted";
  g_devices.ipcReplies = 1;
  Poll(1);
  EXPECT_EQ(s_calls, 3u);
}

TEST_F(Interrupts, HandlerRunsOnACopyWithInterruptsOff) {
  g_devices.ipcControl = 0x30;
  g_devices.ipcReplies = 1;
  s_handler = [](CpuContext*) {
    EXPECT_TRUE(OS_HLE_ShouldDeferKelvaneScheduler());
    g_devices.ipcReplies = 1;
    OS__EnableInterrupts_801a65c0();
    EXPECT_EQ(g_devices.ipcReplies, 1u) << "no second pump inside the first";
    s_handler = nullptr;
  };
  PollNow();
  // The reply added inside the first handler isn't lost: the same pump delivers it once that
  // handler has returned.
  EXPECT_EQ(s_calls, 2u);
  // A handler gets the number of its slot in r3 and the interrupted OS context in r4.
  EXPECT_EQ(s_seen.gpr[3], 27u);
  EXPECT_EQ(s_seen.gpr[4], kOsContext);
  EXPECT_EQ(s_seen.gpr[1], context_.gpr[1]);
  EXPECT_EQ(s_seen.msr & kMsrExternalInterrupts, 0u);
  EXPECT_EQ(context_.gpr[31], 31u);
  EXPECT_EQ(g_currentCpuContext, nullptr);
  EXPECT_FALSE(OS_HLE_ShouldDeferKelvaneScheduler());
}

// A single reply meets interrupts that are off, a missing current context and an unknown handler.
// None of them may acknowledge it, since the last poll has to deliver that same reply.
TEST_F(Interrupts, ABlockedReplyStaysPending) {
  g_devices.ipcControl = 0x30;
  g_devices.ipcReplies = 1;
  context_.msr = 0;
  PollNow();
  OS_HLE_DispatchPendingKelvaneIpcInterrupt();  // no current context
  Memory::Write32(kHandlerTable + 27 * 4, 0x80004000);
  context_.msr = kMsrExternalInterrupts;
  PollNow();
  EXPECT_EQ(s_calls, 0u) << "an unknown handler is never called";
  Memory::Write32(kHandlerTable + 27 * 4, kIpcHandler);
  PollNow();
  EXPECT_EQ(s_calls, 1u);
}

// A pump stops after 64 handlers, so a steady flow of replies can't keep the game from running.
// The rest waits for the next pump: 100 = 64 + 36.
TEST_F(Interrupts, OnePumpIsBounded) {
  g_devices.ipcControl = 0x30;
  g_devices.ipcReplies = 100;
  PollNow();
  EXPECT_EQ(s_calls, 64u);
  PollNow();
  EXPECT_EQ(s_calls, 100u);
}

TEST_F(Interrupts, AMillionRepliesArrive) {
  g_devices.ipcControl = 0x30;
  g_devices.ipcReplies = 1'000'000;
  while (g_devices.ipcReplies != 0) PollNow();
  // The count is 0 as soon as the last reply is published, which can be before its handler has
  // run. One more poll delivers a reply left like that.
  PollNow();
  EXPECT_EQ(s_calls, 1'000'000u);
}

TEST_F(Interrupts, SoundProcessor) {
  struct Case {
    const char* what;
    u32 osMask, userMask, slot;
    u32 calls;
  };
  constexpr Case kCases[] = {
      {"delivered until no mail is left", 0, 0, kDspHandler, 1},
      {"masked by the system", 0x01000000, 0, kDspHandler, 0},
      {"masked by the user", 0, 0x01000000, kDspHandler, 0},
      {"another handler", 0, 0, 0x80004000, 0},
  };
  for (const Case& c : kCases) {
    s_calls = 0;
    // Mask bits count from the top, so slot 7 has 0x80000000 >> 7 = 0x01000000.
    Memory::Write32(0x800000C4, c.osMask);
    Memory::Write32(0x800000C8, c.userMask);
    Memory::Write32(kHandlerTable + 7 * 4, c.slot);
    Memory::Write16(0xCC00500A, 0x0100);
    g_kelvaneDspControl.Raise(kDspMailInterrupt);
    PollNow();
    EXPECT_EQ(s_calls, c.calls) << c.what;
    // Only the handler acknowledges the mail, so the bit must be clear exactly when the handler
    // was called. An interrupt that was held back stays pending.
    EXPECT_EQ((Memory::Read16(0xCC00500A) & kDspMailInterrupt) == 0, c.calls != 0) << c.what;
  }
}

// The dispatch takes no context and works on the current one, hence the scope. It does nothing
// before the interrupt is raised, and nothing again after the handler has acknowledged it.
TEST_F(Interrupts, AudioDma) {
  const CpuContextScope scope(&context_);
  Memory::Write16(0xCC00500A, 0x0010);
  OS_HLE_DispatchPendingKelvaneAidInterrupt();
  EXPECT_EQ(s_calls, 0u);
  MemoryKelvaneDspRaiseAIDInterrupt();
  OS_HLE_DispatchPendingKelvaneAidInterrupt();
  OS_HLE_DispatchPendingKelvaneAidInterrupt();
  EXPECT_EQ(s_calls, 1u);
  EXPECT_EQ(s_seen.gpr[3], 5u);
}

TEST_F(Interrupts, AFailureLeavesDeliveryWorking) {
  Memory::Write16(0xCC00500A, 0x0100);
  g_kelvaneDspControl.Raise(kDspMailInterrupt);
  Memory::Write32(kCurrentOsContextWord, 0);
  EXPECT_THROW(PollNow(), std::runtime_error) << "no context was interrupted";
  Memory::Write32(kCurrentOsContextWord, kOsContext);

  // The exception leaves CountCall before the handler acknowledges anything. Both the mail and the
  // reply are therefore still pending for the last poll, which has to call two handlers.
  s_handler = [](CpuContext*) { throw std::logic_error("handler"); };
  EXPECT_THROW(PollNow(), std::logic_error);
  g_devices.ipcControl = 0x30;
  g_devices.ipcReplies = 1;
  EXPECT_THROW(PollNow(), std::logic_error);
  EXPECT_FALSE(OS_HLE_ShouldDeferKelvaneScheduler());
  EXPECT_EQ(g_currentCpuContext, nullptr);

  s_handler = nullptr;
  s_calls = 0;
  PollNow();
  EXPECT_EQ(s_calls, 2u) << "both interrupts were still pending";
}

TEST_F(Interrupts, HostEnableFlag) {
  const CpuContextScope scope(&context_);
  const auto mirrored = [] { return Memory::Read16(kOsContext + 0x1A2) & 2; };
  EXPECT_TRUE(OS_HLE_InterruptsEnabled());
  // Each of these calls returns the state before it: 1 for the first disable, 0 for the second,
  // and 0 for both restores, because interrupts were off until the second one turned them on.
  EXPECT_EQ(OS__DisableInterrupts_801a65ac(), 1u);
  EXPECT_EQ(OS__DisableInterrupts_801a65ac(), 0u);
  g_devices.ipcControl = 0x30;
  g_devices.ipcReplies = 1;
  EXPECT_EQ(OS__RestoreInterrupts_801a65d4(0), 0u);
  EXPECT_EQ(mirrored(), 0);
  EXPECT_EQ(s_calls, 0u);
  EXPECT_EQ(OS__RestoreInterrupts_801a65d4(1), 0u);
  EXPECT_EQ(mirrored(), 2);
  EXPECT_EQ(s_calls, 1u) << "what waited is delivered";
  EXPECT_EQ(OS__EnableInterrupts_801a65c0(), 1u);
}

TEST_F(Interrupts, CacheOperationsTellTheRenderer) {
  struct Case {
    u32 address, length;
    std::vector<DeviceDoubles::Range> told;
  };
  // Ranges grow to whole blocks of 32 bytes. Byte 0x8000001F lies in the block at 0x80000000; 0x21
  // bytes from 0x80000020 reach into a second block and give 64. Nothing is told for an empty
  // range, one that would round up past the end of the address space, or one outside guest memory.
  const Case kCases[] = {
      {0x8000001F, 1, {{0x80000000, 32}}},
      {0x80000020, 0x21, {{0x80000020, 64}}},
      {0x80000020, 0, {}},
      {0xFFFFFFF0, 8, {}},
      {0x70000000, 32, {}},
  };
  for (const Case& c : kCases) {
    g_devices.rewritten.clear();
    KelvaneNotifyGuestDcRange(c.address, c.length);
    EXPECT_EQ(g_devices.rewritten, c.told) << std::hex << c.address;
  }
}

}  // namespace
