/*
 * Hands tasks to a thread of the engine through one message queue and hears of their end through
 * another. Whatever runs adds a letter to the text at kProtocol, so the report shows which
 * functions ran and in what order. Give waits for each reply before it returns, so tasks follow
 * one another.
 */
#include "tasks.h"

#include "drifmoor/engine/entries.h"
#include "drifmoor/os/entries.h"
#include "own_system.h"
#include "program.h"

namespace {

constexpr u32 kData = kGameData + 0xC000;
constexpr u32 kThread = kData;  // the engine's object
constexpr u32 kQueue = kThread + 0x0C;
constexpr u32 kReplies = kData + 0x60;
constexpr u32 kSlots = kData + 0x80;
constexpr u32 kReplySlots = kData + 0xA0;
constexpr u32 kReply = kData + 0xC0;
constexpr u32 kMovies = kData + 0x100;
constexpr u32 kProtocol = kData + 0x200;
constexpr u32 kFormat = kData + 0x280;
constexpr u32 kTasks = kData + 0x300;
constexpr u32 kRecord = kData + 0x400;

constexpr u32 kMayWait = 1;

void Note(char character) {
  u32 end = kProtocol;
  while (Memory::Read8(end) != 0) ++end;
  // Needs no new zero byte, since the game's data starts out as zeros.
  Memory::Write8(end, static_cast<u8>(character));
}

// The steps in which a movie gets ready. The first attempt fails.
template <char Letter, u32 Result>
void Step(CpuContext* context) {
  Note(Letter);
  context->gpr[3] = Result;
}
void TryMovie(CpuContext* context) {
  static u32 attempts = 0;
  Note('m');
  // Leaves 0 in r3 at the first call and 1 at the second.
  context->gpr[3] = attempts++;
}

const GuestFunction kFunctions[] = {
    {0x80242D7C, "task_thread_run", func_80242D7C},
    {0x8040A000, "task", [](CpuContext* context) { Note(static_cast<char>(context->gpr[3])); }},
    {0x80550CC0, "try_movie", TryMovie},
    {0x80551658, "close_movie", Step<'c', 0>},
    {0x80550F48, "free_movie", Step<'f', 0>},
    {0x80551D38, "movie_screen", Step<'s', 0>},
    {0x80550F9C, "movie_player", Step<'p', 9>},
    {0x80551054, "movie_file", Step<'o', 0>},
    {0x80551378, "movie_start", Step<'!', 1>},
};

// Waits until it is done.
void Give(u32 function, u32 argument, u32 callback = 0) {
  constexpr u32 kDone = 77;
  // The thread empties a task after its reply, so each needs a place of its own.
  static u32 task = kTasks;
  // Six words take 0x18 bytes. Nine tasks fit this way; a tenth would end at kTasks + 0x108 and
  // run into kRecord.
  task += 0x18;
  const u32 words[] = {function, argument, kDone, 0, 0, callback};
  for (u32 i = 0; i < 6; ++i) Memory::Write32(task + i * 4, words[i]);
  Call(OS__SendMessage_HLE_801a735c, {kQueue, task, kMayWait});
  Call(OS__ReceiveMessage_HLE_801a7424, {kReplies, kReply, kMayWait});
  // A space ends the letters of a task that was answered with its own number; a question mark
  // shows any other reply.
  Note(Memory::Read32(kReply) == kDone ? ' ' : '?');
}

}  // namespace

void RunTasks() {
  Call(OS__InitMessageQueue_HLE_801a72fc, {kQueue, kSlots, 4});
  Call(OS__InitMessageQueue_HLE_801a72fc, {kReplies, kReplySlots, 4});
  // The thread finds the queue for its replies in its object, so this is stored before it starts.
  Memory::Write32(kThread + 0x54, kReplies);
  // A higher number is less urgent: at 20 the thread gets its turn when the default thread, at 16,
  // waits in Give.
  StartThread(kRecord, 0x80242D7C, kThread, 20);

  Give(0x8040A000, 'A');
  Give(0x8040A000, 'B', 0x8040A000);
  Call(OS__SendMessage_HLE_801a735c, {kQueue, 0, kMayWait});  // no task: dropped
  // A task without a function, but with a callback.
  Give(0, 'C', 0x8040A000);
  constexpr u32 kPrepareMovie = 0x80529D68;
  for (const u32 lastMovie : {0x809BECF0, 0x809BEBA0}) Memory::Write32(lastMovie, 1);
  for (int i = 0; i < 2; ++i) Give(kPrepareMovie, kMovies);  // the second time it is ready
  StoreText(kFormat, "tasks: %s(%d)");
  Call(func_801A25D0, {kFormat, kProtocol, Memory::Read32(kMovies + 0x20)});
}
