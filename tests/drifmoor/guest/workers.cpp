/*
 * Two threads take jobs from one queue and write what they did into one text, guarded by a mutex.
 * RunWorkers sends the jobs and then an end mark for each worker, and reads the text only after
 * both have ended.
 */
#include "workers.h"

#include "drifmoor/os/entries.h"
#include "drifmoor/os/os_records.h"
#include "own_system.h"
#include "program.h"

namespace {

constexpr u32 kData = kGameData + 0x1000;
constexpr u32 kQueue = kData;
constexpr u32 kSlots = kData + 0x20;
constexpr u32 kMutex = kData + 0x40;
// Separate words, so that one worker's next message can't overwrite the job another still has to
// note.
constexpr u32 kJob = kData + 0x60;       // a word for each worker
constexpr u32 kProtocol = kData + 0x80;  // a text
constexpr u32 kFormat = kData + 0x100;
constexpr u32 kRecords = kData + 0x400;

constexpr u32 kMayWait = 1;
constexpr u32 kEndOfWork = 0;
constexpr u32 kWorkers = 2;

u32 Record(u32 worker) { return kRecords + worker * 0x400; }

// Appends to the protocol, which only the mutex's owner may.
void Note(u8 character) {
  u32 end = kProtocol;
  while (Memory::Read8(end) != 0) ++end;
  Memory::Write8(end, character);
}

void Work(CpuContext* context) {
  const u32 worker = context->gpr[3];
  const u32 job = kJob + worker * 4;
  for (;;) {
    Call(OS__ReceiveMessage_HLE_801a7424, {kQueue, job, kMayWait});
    if (Memory::Read32(job) == kEndOfWork) break;
    Call(func_801A7EE4, {kMutex});
    Note(static_cast<u8>('A' + worker));
    // Sleeps while it holds the mutex. Without the mutex another worker's letter could get between
    // the two halves of an entry such as "A1".
    Call(OS__SleepTicks_HLE_801aaca8, {0, 60'750});  // the others have to wait for the mutex
    Note(static_cast<u8>(Memory::Read32(job)));
    Call(func_801A7FC0, {kMutex});
  }
  Call(func_801AA0F0, {worker});
}
const GuestFunction kWork(0x80401000, "work", Work);

}  // namespace

void RunWorkers() {
  // Two slots for seven messages: the sender has to wait whenever the workers fall behind.
  Call(OS__InitMessageQueue_HLE_801a72fc, {kQueue, kSlots, 2});
  for (u32 worker = 0; worker < kWorkers; ++worker) {
    StartThread(Record(worker), 0x80401000, worker, static_cast<s32>(10 + worker));
  }
  for (const u32 job : {'1', '2', '3', '4', '5'}) {
    Call(OS__SendMessage_HLE_801a735c, {kQueue, job, kMayWait});
  }
  for (u32 worker = 0; worker < kWorkers; ++worker) {
    // Each worker takes one mark and stops, so there must be as many marks as workers. Sent last,
    // they leave no job undone.
    Call(OS__SendMessage_HLE_801a735c, {kQueue, kEndOfWork, kMayWait});
  }
  for (u32 worker = 0; worker < kWorkers; ++worker) {
    Call(func_801AA3AC, {Record(worker), 0});
  }
  StoreText(kFormat, "workers: %s");
  Call(OS__Report_801a25d0, {kFormat, kProtocol});
}
