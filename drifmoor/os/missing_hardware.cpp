// Functions that drive hardware which isn't there: they report success, or end the game where no
// answer would do.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "diagnostics/trace_budget.h"
#include "drifmoor/guest_call.h"
#include "drifmoor/os/functions.h"
#include "drifmoor/os/os_records.h"
#include "guest_dispatch.h"

namespace {

constexpr u32 kSuccess = 1;

[[noreturn]] void FailIpcAccess() {
  std::fputs("[os] IPC hardware access detected - stub the caller instead!\n", stderr);
  // Flushed here because abort need not write out buffered streams.
  std::fflush(stderr);
  std::abort();
}

}  // namespace

// ---- Bluetooth

void GKI_delay_HLE_801301b4(CpuContext* context) {
  // Really sleeps on the host, for 1 to 10 ms whatever is asked: 0 or a null context gives 1, 500
  // gives 10.
  const u32 milliseconds = context ? context->gpr[3] : 0;
  std::this_thread::sleep_for(std::chrono::milliseconds(std::clamp(milliseconds, 1u, 10u)));
}

void BTM_IsDeviceUp_HLE_8013a300(CpuContext* context) {
  constexpr u32 kStackState = 0x803368C6;
  constexpr u8 kUp = 5;
  // The state byte in guest memory is set as well, so code that reads it directly gets an answer
  // that agrees with the returned 1.
  Memory::Write8(kStackState, kUp);
  if (context) context->gpr[3] = 1;
}

// ---- Serial interface, video

void SIInit_801b2de0() {
  std::fputs("[os] SIInit_801b2de0 called: skipping MMIO register setup and controller detection\n",
             stderr);
}

void HLE_SISetSamplingRate_801b3acc(u32 msec) {
  std::fprintf(stderr, "[os] HLE_SISetSamplingRate_801b3acc called: msec=%u: Stubbed success.\n",
               msec);
}

u32 HLE_VIGetTvFormat_801bacd8() {
  constexpr u32 kPal = 1;
  std::fputs("[os] HLE_VIGetTvFormat_801bacd8 called: returning VI_PAL (1)\n", stderr);
  return kPal;
}

// ---- External interface bus

u32 EXIInit_80168fa0() {
  std::fputs("[os] EXIInit_80168fa0 called: skipping MMIO register setup\n", stderr);
  return 0;
}

u32 EXISelect_801689d0(u32 channel, u32 device, u32 frequency) {
  // Static, so one budget serves all channels for the whole run. It limits the log line only; the
  // result is the same without it.
  static TraceBudget log(10);
  if (log.Take()) {
    std::fprintf(stderr,
                 "[os] EXISelect_801689d0 called: channel=%u device=%u freq=%u (stubbed success)\n",
                 channel, device, frequency);
  }
  return kSuccess;
}

u32 EXIDeselect_80168b00(u32 channel) {
  static TraceBudget log(10);
  if (log.Take()) {
    std::fprintf(stderr, "[os] EXIDeselect_80168b00 called: channel=%u (stubbed success)\n",
                 channel);
  }
  return kSuccess;
}

// Types 0 and 2 bring data in, so their buffer is filled with zeros, as if the device had answered
// with nothing but 0. Type 1 and types above 2 leave the buffer alone.
u32 EXIImm_80167f68(u32 channel, u32 buffer, u32 length, u32 type) {
  constexpr u32 kWrite = 1, kReadAndWrite = 2;
  static TraceBudget log(5);
  if (log.Take()) {
    std::fprintf(stderr, "[os] EXIImm_80167f68 called: chan=%u len=%u type=%u (stubbed success)\n",
                 channel, length, type);
  }
  if (type == kWrite || type > kReadAndWrite) return kSuccess;
  try {
    // A failing address ends the loop. The bytes before it stay zeroed, and the caller is still
    // told of success.
    for (u32 i = 0; i < length; ++i) Memory::Write8(buffer + i, 0);
  } catch (const Memory::AccessViolation&) {
    std::fprintf(stderr, "[os] EXIImm: Failed to write to guest buffer 0x%x\n", buffer);
  }
  return kSuccess;
}

// Leaves guest memory as it is; the address parameter is unnamed because nothing here uses it.
u32 EXIDma_80168288(u32 channel, u32, u32 length) {
  static TraceBudget log(5);
  if (log.Take()) {
    std::fprintf(stderr, "[os] EXIDma_80168288 called: chan=%u len=%u (stubbed success)\n", channel,
                 length);
  }
  return kSuccess;
}

// Can return at once, because the transfers above are over when their calls return.
u32 EXISync_80168380(u32 channel) {
  static TraceBudget log(5);
  if (log.Take()) {
    std::fprintf(stderr, "[os] EXISync_80168380 called: chan=%u (stubbed success)\n", channel);
  }
  return kSuccess;
}

u32 EXIUnlock_80169260(u32 channel) {
  static TraceBudget log(5);
  if (log.Take()) {
    std::fprintf(stderr, "[os] EXIUnlock_80169260 called: chan=%u (stubbed success)\n", channel);
  }
  return kSuccess;
}

void SetExiInterruptMask_80167e78() {}

// ---- I/O processor

void IPCWriteReg_80193020(u32 index, u32 value) {
  // Printed first, since the message that ends the game names neither register nor value.
  std::fprintf(stderr, "[os] IPCWriteReg_80193020 called: idx=%u val=0x%x\n", index, value);
  FailIpcAccess();
}

u32 IPCReadReg_80193010(u32 index) {
  std::fprintf(stderr, "[os] IPCReadReg_80193010 called: idx=%u\n", index);
  // Does not return, which is why no value follows.
  FailIpcAccess();
}

u32 IPCCltInit_80193478(CpuContext* context) {
  constexpr u32 kInitialise = 0x80192F7C;  // the game's own
  constexpr u32 kClientBuffers = 0x1000;
  const GuestCall call(context);
  std::fputs("[os] IPCCltInit_80193478 called: calling IPCInit for buffer setup\n", stderr);
  // The game's initialiser runs first, and only then is the lower bound read and moved. In the
  // other order, the advance would be made on whatever the word held before.
  InvokeIndirectCpu(kInitialise, g_currentCpuContext);
  // The word is found relative to r13, the base of the small data area, so r13 must already be set
  // up.
  const Field<u32> low{g_currentCpuContext->gpr[13] - 0x6414};
  const u32 before = low;
  // Raising the bound by 0x1000 sets aside the 4096 bytes above its old value.
  low = before + kClientBuffers;
  std::fprintf(stderr, "[os] IPCCltInit: IPC buffer lo advanced from 0x%x to 0x%x\n", before,
               u32{low});
  return 0;
}
