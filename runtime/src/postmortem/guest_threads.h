// The game's threads in a report: what each does or waits for.
#pragma once

#include <iosfwd>

#include "platform/types.h"

namespace GuestThreads {

// A thread, by its record's address, that the game has given the processor to. Threads that are in
// the game's own list of all need no note; this is for a list that is broken or isn't kept. Main
// thread.
inline constexpr int kMostNoted = 32;
void Note(u32 thread);
void CopyNoted(u32 (&threads)[kMostNoted]);

// A line a thread: its state, what it waits for, where it stands; then the functions that called
// it.
void Dump(std::ostream& out) noexcept;

}  // namespace GuestThreads
