/*
 * Lists the guest's threads for a report by reading their records straight out of guest memory.
 * AllThreads gathers record addresses from the game's own list, the running-thread word and the
 * addresses kept by Note; Dump then prints state, registers and callers for each. Reads of record
 * fields go through Word, which turns an unreadable address into 0, so a damaged record yields
 * zeros rather than a failure.
 */
#include "postmortem/guest_threads.h"

#include <fmt/format.h>

#include <algorithm>
#include <ostream>
#include <string>
#include <vector>

#include "memory/game_addresses.h"
#include "postmortem/guest_state_dump.h"

namespace {

using SystemBridge::PeekGuestWord;

// Offsets in a thread's record.
constexpr u32 kStackPointer = 0x004;
constexpr u32 kSavedLr = 0x084;
constexpr u32 kSavedSrr0 = 0x198;
constexpr u32 kState = 0x2C8;  // the high half
constexpr u32 kPriority = 0x2D0;
constexpr u32 kQueue = 0x2DC;
constexpr u32 kMutex = 0x2F0;
constexpr u32 kNextOfAll = 0x2FC;
constexpr u32 kMutexOwner = 0x08;

enum State : u32 { kReady = 1, kRunning = 2, kWaiting = 4, kExited = 8 };

u32 g_noted[GuestThreads::kMostNoted];

u32 Word(u32 address) { return PeekGuestWord(address).value_or(0); }

std::vector<u32> AllThreads() {
  constexpr size_t kMost = 128;  // the list may lead round in a circle
  std::vector<u32> threads;
  const auto add = [&threads](u32 thread) {
    const bool known = std::find(threads.begin(), threads.end(), thread) != threads.end();
    // An unreadable record is left out, yet the result is still true: it tells whether the address
    // was new, which is what stops the walk in a circular list.
    if (thread != 0 && !known && PeekGuestWord(thread)) threads.push_back(thread);
    return !known;
  };
  u32 thread = Word(kAllThreadsWord);
  while (thread != 0 && threads.size() < kMost && add(thread)) thread = Word(thread + kNextOfAll);
  add(Word(kRunningThreadWord));
  for (const u32 noted : g_noted) add(noted);
  return threads;
}

std::string Activity(u32 thread) {
  if (thread == Word(kRunningThreadWord)) return "runs";
  // The state sits in the upper 16 bits: a word of 0x00040000 gives 4, a waiting thread.
  switch (Word(thread + kState) >> 16) {
    case kReady: return "is ready to run";
    case kRunning: return "runs";
    case kExited: return "has ended";
    case kWaiting: break;
    default: return "is unused";
  }
  if (const u32 mutex = Word(thread + kMutex)) {
    return fmt::format("waits for mutex 0x{:08X}, which thread 0x{:08X} holds", mutex,
                       Word(mutex + kMutexOwner));
  }
  return fmt::format("waits in queue 0x{:08X}", Word(thread + kQueue));
}

void DumpCallers(std::ostream& out, u32 stack) {
  constexpr int kMostCallers = 8;
  for (int i = 0; i < kMostCallers; ++i) {
    const u32 caller = Word(stack);
    // Stacks grow downward, so a caller's frame must lie higher. The test also ends the walk at a
    // null or unreadable link and prevents loops.
    if (caller <= stack) break;
    SystemBridge::PrintGuestValue(out, "", Word(caller + 4));
    stack = caller;
  }
}

}  // namespace

void GuestThreads::Note(u32 thread) {
  for (u32& noted : g_noted) {
    if (noted == thread) return;
    // Slots fill from the front, so the first 0 marks the end of the notes. With all 32 taken, a
    // new thread is dropped.
    if (noted != 0) continue;
    noted = thread;
    return;
  }
}

void GuestThreads::CopyNoted(u32 (&threads)[kMostNoted]) {
  std::copy(std::begin(g_noted), std::end(g_noted), std::begin(threads));
}

void GuestThreads::Dump(std::ostream& out) noexcept try {
  const std::vector<u32> threads = AllThreads();
  out << "[runtime] Guest threads:" << (threads.empty() ? " none is known" : "") << std::endl;
  for (const u32 thread : threads) {
    out << fmt::format("[runtime]   0x{:08X} {} (priority {}) sp=0x{:08X}", thread,
                       Activity(thread), Word(thread + kPriority), Word(thread + kStackPointer));
    SystemBridge::PrintGuestValue(out, "pc", Word(thread + kSavedSrr0));
    SystemBridge::PrintGuestValue(out, "lr", Word(thread + kSavedLr));
    out << " called by";
    DumpCallers(out, Word(thread + kStackPointer));
    out << std::endl;
  }
} catch (...) {
  // Out of memory, say: the report goes on without the rest.
}
