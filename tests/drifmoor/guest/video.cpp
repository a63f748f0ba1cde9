/*
 * Starts the video output and measures whether retraces keep coming, both while the game computes
 * and while it waits. The callback and the watching thread each count in a word of guest memory,
 * and the reports compare these counts with the clock. StartVideo has to come first, as it
 * registers the callback.
 */
#include "video.h"

#include "drifmoor/os/entries.h"
#include "drifmoor/vi/entries.h"
#include "own_system.h"
#include "program.h"

namespace {

constexpr u32 kData = kGameData + 0x7000;
constexpr u32 kMode = kData;
constexpr u32 kFormat = kData + 0x40;
constexpr u32 kCallbacks = kData + 0x80;
constexpr u32 kSeen = kData + 0x84;
constexpr u32 kWatcher = kData + 0x400;
constexpr u32 kPictureManager = 0x80386F60;

const GuestFunction kAfterRetrace(0x80403000, "after_retrace", [](CpuContext* context) {
  // A call with the wrong r13 is not counted and so shows up as a missing callback in the report.
  if (context->gpr[13] != kSmallData) return;
  Memory::Write32(kCallbacks, Memory::Read32(kCallbacks) + 1);
});

// An urgent thread that counts retraces.
const GuestFunction kWatch(0x80404000, "watch", [](CpuContext*) {
  // Never returns; WorkWithoutRest gets rid of the thread through its record.
  for (;;) {
    Call(func_801B99EC);
    Memory::Write32(kSeen, Memory::Read32(kSeen) + 1);
  }
});

u32 Milliseconds() {
  constexpr u64 kTicksPerMillisecond = 60'750;
  const u64 upper = Call(func_801AAD5C);
  // The 64-bit time comes back in r3 and r4, so r4 must be read before another call changes it.
  // 121,500 ticks are 2 ms.
  return static_cast<u32>((upper << 32 | g_currentCpuContext->gpr[4]) / kTicksPerMillisecond);
}

}  // namespace

void StartVideo() {
  Call(func_801B94A4);
  Memory::Write16(kMode + 0x04, 640);
  for (const u32 height : {0x06, 0x08}) Memory::Write16(kMode + height, 480);
  Call(func_801B9F6C, {kMode});
  Call(func_801BAB2C, {0});
  Call(func_801BA9A4);
  Memory::Write32(kPictureManager, 1);
  Call(func_801B9138, {0x80403000});
}

void WorkWithoutRest() {
  // Priority 5 goes before the default thread's 16, so the watcher can interrupt the loop below,
  // which never waits.
  StartThread(kWatcher, 0x80404000, 0, 5);
  const u32 end = Milliseconds() + 1000;
  while (Milliseconds() < end) continue;
  Call(func_801AA6A8, {kWatcher});
  StoreText(kFormat, "work: %d retraces seen meanwhile");
  Call(func_801A25D0, {kFormat, Memory::Read32(kSeen)});
}

void CountRetraces() {
  // Starts the measurement right at a retrace, not somewhere between two.
  Call(func_801B99EC);
  const u32 start = Milliseconds(), callbacks = Memory::Read32(kCallbacks);
  const u32 first = Call(func_801BABA4);
  for (u32 i = 0; i < 60; ++i) Call(func_801B99EC);
  const u32 retraces = Call(func_801BABA4) - first;
  StoreText(kFormat, "video: %d retraces, %d callbacks, %d ms");
  Call(func_801A25D0,
       {kFormat, retraces, Memory::Read32(kCallbacks) - callbacks, Milliseconds() - start});
}
