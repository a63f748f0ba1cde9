// A game of two functions that fails in the way OXBARROW_TEST_FAILURE asks for.
#include <stdlib.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <string_view>
#include <thread>

#include "diagnostics/fatal_report.h"
#include "graphics_hooks.h"
#include "guest_access.h"
#include "guest_dispatch.h"
#include "guest_memory.h"
#include "interrupts/retrace_clock.h"
#include "memory/executable_ranges.h"
#include "os/host_context.h"
#include "platform/fault_signals.h"

namespace {

// Takes the place of the translated game with two functions, registered under their guest
// addresses before main runs. The entry at 0x80006320 marks a register and calls 0x80012000
// through the dispatcher; that one looks up OXBARROW_TEST_FAILURE in kFailures and runs the entry
// of that name. Entries fail on the calling thread, on a fiber or on a worker, and some wait for
// the test to end them. A name that is not in the table does nothing, and the game returns as with
// "none". This pointer is volatile itself too, so the compiler cannot assume its address.
volatile int* volatile g_nowhere = reinterpret_cast<volatile int*>(0x2000);

// Takes the result of a load, so that the compiler cannot drop the load as unused.
volatile u32 g_loaded;

// Goes down for as long as the byte handed on is zero. Adding frame[0] after the call keeps it
// from being a tail call, which would reuse the same stack space.
[[gnu::noinline]] int Recurse(volatile char* above) {
  volatile char frame[4096];
  frame[0] = above[0];
  return frame[0] == 0 ? Recurse(frame) + frame[0] : 0;
}

void OverflowStack() {
  // The zero starts the descent; another value would make Recurse return at once.
  volatile char top[1] = {0};
  Recurse(top);
}

// Too large for the allocator's quick lists, so that it looks at the neighbours, with its lock
// held.
constexpr size_t kLarge = 5000;

// Writes behind the kLarge bytes that were asked for, where the allocator keeps its notes on the
// next block.
[[gnu::noinline]] void Overflow(char* block, size_t bytes) {
  asm volatile("" : "+r"(block));  // the compiler would see through it
  std::memset(block + kLarge, 0x55, bytes);
}

void FreeAfterOverflow() {
  // Allocated in a row so that they can lie side by side: the overflow of the first then reaches
  // the second, and freeing that one makes the allocator look at the damage.
  char* const first = static_cast<char*>(std::malloc(kLarge));
  char* const second = static_cast<char*>(std::malloc(kLarge));
  char* const third = static_cast<char*>(std::malloc(kLarge));
  Overflow(first, 32);
  std::free(second);
  std::free(third);
}

// Destroys what the allocator knows of the space behind the last block.
void AllocateAfterOverflow() {
  // One damaged spot may go unnoticed, so the loop goes on until an allocation trips over it.
  for (int i = 0; i < 2000; ++i) {
    Overflow(static_cast<char*>(std::malloc(kLarge)), 64);
  }
}

// The function travels as a void pointer, and the lambda turns it back. At 4096 bytes a call,
// Recurse fills this stack of 256 KiB in at most 64 calls.
void OnFiber(void (*fail)()) {
  HostContext::Fiber* fiber = HostContext::Create(
      256 * 1024, [](void* entry) { reinterpret_cast<void (*)()>(entry)(); },
      reinterpret_cast<void*>(fail));
  HostContext::Switch(fiber);
}

void OnWorker(void (*fail)()) {
  // An exception that leaves a thread's function ends in std::terminate and does not reach the
  // caller.
  std::thread([fail] {
    // Has to run on the new thread itself, and before the failure.
    platform::PrepareThreadForFaults();
    fail();
  }).join();
}

struct Failure {
  std::string_view name;
  void (*fail)();
};

// The names are the link to the tests, which ask for them letter by letter.
constexpr Failure kFailures[] = {
    {"none", [] {}},
    {"exception", [] { throw std::runtime_error("the guest gave up"); }},
    {"guest fault", [] { Memory::Read32(0x81A00000); }},
    {"load from nowhere", [] { g_loaded = Guest::Load<u32>(0x70000000); }},
    {"store into code",
     [] {
       // Registered first, so that the store to 0x80012344 falls into a range of code.
       RecompMod::RegisterExecutableRange(0x80010000, 0x80020000, "code");
       Guest::Store<u32>(0x80012344, 1);
     }},
    {"call of nothing", [] { InvokeIndirectCpu(0x80123454, GetPersistentCpuContext()); }},
    {"jump to nothing", [] { InvokeIndirectJump(0, GetPersistentCpuContext()); }},
    {"abort", [] { std::abort(); }},
    {"odd exception", [] { throw 7; }},
    {"worker exception", [] { OnWorker([] { throw std::runtime_error("worker gave up"); }); }},
    {"native fault", [] { *g_nowhere = 1; }},
    {"call into nowhere", [] { reinterpret_cast<void (*)()>(0x12345678)(); }},
    {"call of guest memory", [] { reinterpret_cast<void (*)()>(Guest::Flat(0x80100000))(); }},
    {"destroyed heap", [] { FreeAfterOverflow(); }},
    {"abort inside malloc", [] { AllocateAfterOverflow(); }},
    {"native fault on a fiber", [] { OnFiber([] { *g_nowhere = 1; }); }},
    {"native fault on a worker", [] { OnWorker([] { *g_nowhere = 1; }); }},
    {"stack overflow on a fiber", [] { OnFiber(OverflowStack); }},
    {"two faults at once",
     [] {
       // Nothing orders the two writes, so either thread may fault first.
       std::thread other([] { *g_nowhere = 1; });
       *g_nowhere = 1;
       other.join();
     }},
    {"error code",
     [] {
       SetRuntimeExitCode(1);
       std::exit(1);
     }},
    {"exit from a fiber", [] { OnFiber([] { std::exit(0); }); }},
    // An error on the consumer thread, while the game goes on storing floats. A float's own errors
    // are survived.
    {"graphics command",
     [] {
       Memory::Write32(0xCC00300C, 0x00100000);
       Memory::Write32(0xCC003010, 0x0010FFE0);
       Memory::Write32(0xCC003014, 0x00100000);
       Memory::Write16(0xCC000002, 0x11);
       constexpr u8 kUnknownTexture[] = {0x61, 0x88, 0x70, 0, 0, 0x61, 0x94, 0, 0, 1};
       GX_HLE_FIFO_WriteBurst(kUnknownTexture, sizeof kUnknownTexture);
       // Has no end of its own: the consumer's error, thrown again on this thread, breaks it off.
       for (;;) GX_HLE_FIFO_WriteFloat(0);
     }},
    {"play",
     [] {
       // The tests wait for this word before they touch the window or send a signal.
       std::fprintf(stderr, "playing\n");
       for (;;) {
         VI_HLE_PollRetrace(GetPersistentCpuContext());
         VI_HLE_WaitForNextRetracePoll();
       }
     }},
    {"hang",
     [] {
       // Two threads, as the game's system would keep them: one holds what the other waits for.
       constexpr u32 kHolder = 0x80600000, kWaiter = 0x80610000, kMutex = 0x80620000;
       // The holder's address goes into three places, the last of them inside the mutex, which
       // marks it as the owner.
       for (const u32 word : {0x800000DCu, 0x800000E4u, kMutex + 8}) Memory::Write32(word, kHolder);
       Memory::Write32(kHolder + 0x2FC, kWaiter);
       Memory::Write16(kWaiter + 0x2C8, 4);
       Memory::Write32(kWaiter + 0x2F0, kMutex);
       // 0x10 behind the start of func_80012000, which is how the hang report should name it.
       Memory::Write32(kWaiter + 0x198, 0x80012010);
       std::fprintf(stderr, "hanging\n");
       // Unlike "play", this loop does not poll for retraces, so a request to close goes
       // unanswered.
       for (;;) std::this_thread::sleep_for(std::chrono::milliseconds(50));
     }},
};

}  // namespace

extern "C" {

[[gnu::noinline]] void func_80012000(CpuContext*) {
  // The variable must be set, as a string_view cannot be made from a null pointer.
  const std::string_view wanted = getenv("OXBARROW_TEST_FAILURE");
  for (const Failure& failure : kFailures) {
    if (failure.name == wanted) failure.fail();
  }
  asm volatile("");  // a frame of its own, not a jump
}

void func_80006320(CpuContext* context) {
  // A mark that the tests look for among the registers in the crash report.
  context->gpr[29] = 0x1234ABCD;
  InvokeIndirectCpu(0x80012000, context);
  // Register 3 holds the return value, here the zero of a clean end.
  context->gpr[3] = 0;
}
}

namespace {

constexpr BulkTranslatedFunctionRecord kRecords[] = {
    {0x80006320, "func_80006320", func_80006320, kBaseTranslated, 1, 0, 0, 0, 0},
    {0x80012000, "func_80012000", func_80012000, kBaseTranslated, 1, 0, 0, 0, 0},
};
// The comma expression makes the registration part of a variable's initialisation. The 2 must
// match the number of records.
[[maybe_unused]] const bool kRegistered = (RegisterBulkTranslatedFunctions(kRecords, 2), true);

}  // namespace
