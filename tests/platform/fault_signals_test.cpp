/*
 * Provokes real faults and checks what the handler makes of them. A serviced fault must let the
 * interrupted instruction run again; a fatal one must reach the reporter with the right name and
 * kind of access. The fatal cases run in child processes, whose exit code and error output are
 * compared.
 */
#include "platform/fault_signals.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "platform/process.h"

namespace {

volatile bool g_wasWrite;
volatile u64 g_address;
void* g_page = nullptr;

bool OpenPage(const platform::FaultRecord& fault) {
  // The subtraction is unsigned: an address below the page wraps to a huge number, so one
  // comparison covers both sides.
  if (fault.accessedAddress - reinterpret_cast<u64>(g_page) >= 4096) return false;
  g_wasWrite = fault.isWrite;
  g_address = fault.accessedAddress;
  // The page must be open before this returns true, or the repeated instruction would fault again.
  mprotect(g_page, 4096, PROT_READ | PROT_WRITE);
  return true;
}

TEST(FaultSignals, AServedInstructionRunsAgain) {
  g_page = mmap(nullptr, 4096, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  platform::AddFaultServicer(OpenPage);
  // Byte 20 of the page, so that the exact address is checked and not just the page.
  auto* word = static_cast<volatile u32*>(g_page) + 5;
  *word = 7;
  std::atomic_signal_fence(std::memory_order_seq_cst);  // what follows was written inside the fault
  EXPECT_TRUE(g_wasWrite);
  EXPECT_EQ(g_address, reinterpret_cast<u64>(word));
  // Closed again, so that the read faults too; the 7 stays in the page.
  mprotect(g_page, 4096, PROT_NONE);
  EXPECT_EQ(*word, 7u);
  std::atomic_signal_fence(std::memory_order_seq_cst);
  EXPECT_FALSE(g_wasWrite);
  munmap(g_page, 4096);
  g_page = nullptr;
}

// Volatile, so that the compiler sees no address to complain about.
volatile int* volatile g_nowhere = reinterpret_cast<volatile int*>(0x2000);

[[gnu::noinline]] int Recurse(volatile char* above) {
  volatile char frame[1024];
  frame[0] = above[0];
  // The addition after the call keeps it from becoming a loop, so each round takes over a kilobyte
  // until the stack ends.
  return frame[0] == 0 ? Recurse(frame) + frame[0] : 0;
}

void Report(const platform::FaultRecord& fault) {
  dprintf(2, "%s %d %d\n", platform::FaultName(fault.signal), fault.memoryAccess, fault.isWrite);
  _exit(3);
}

struct Case {
  void (*fail)();
  const char* report;
};

TEST(FaultSignalsDeathTest, EveryKindOfFaultIsReported) {
  // The second address isn't canonical on x86-64: the processor reports no address for it, hence
  // "0 0". The same holds for a raised signal.
  const Case cases[] = {
      {[] { *g_nowhere = 1; }, "SIGSEGV 1 1"},
      {[] { (void)*reinterpret_cast<volatile int*>(0x8000000000000000); }, "SIGSEGV 0 0"},
      {[] { __builtin_trap(); }, "SIGILL 0 0"},
      {[] { asm volatile("int3"); }, "SIGTRAP 0 0"},
      {[] {
         asm volatile("xor %%eax, %%eax; xor %%edx, %%edx; div %%eax" ::: "eax", "edx");
       },
       "SIGFPE 0 0"},
      {[] { raise(SIGSEGV); }, "SIGSEGV 0 0"},
      {[] {
         volatile char top[1] = {0};
         Recurse(top);
       },
       "SIGSEGV 1 1"},
      {[] {
         std::thread([] {
           // A handler can't run on an exhausted stack, so each thread needs its own preparation.
           platform::PrepareThreadForFaults();
           volatile char top[1] = {0};
           Recurse(top);
         }).join();
       },
       "SIGSEGV 1 1"},
  };
  for (const Case& row : cases) {
    EXPECT_EXIT(
        {
          platform::SetFatalFaultReporter(Report);
          row.fail();
        },
        testing::ExitedWithCode(3), row.report);
  }
}

TEST(ProcessDeathTest, AStuckReportEndsInTime) {
  EXPECT_EXIT(
      {
        platform::EndProcessAfter(1, 4);
        for (;;) pause();
      },
      testing::ExitedWithCode(4), "");
}

}  // namespace
