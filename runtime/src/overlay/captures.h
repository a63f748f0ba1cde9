// What the player asks for to show a problem to others: profiles, dumped frames and bug reports.
//
// They go below Logs and Reports in the user's data, and a notice in the picture says what became
// of each. Main thread.
#pragma once

#include <vector>

#include "platform/types.h"

namespace settings_overlay {

inline constexpr f64 kProfileSeconds = 120;

// Profiles the threads that make the game's frames, unless a profile is under way. F8.
void StartStackProfile();
// Every draw of the next frames as text, with pictures. F7: one, F5: eight.
void RequestDrawDump(const char* trigger, u32 frames);
// A bug report. F12.
void CreateBugReport(const char* trigger);

// Requests from outside the window: the file Logs/captures/request asks for one dumped frame,
// OXBARROW_STACK_PROFILE_AT for a profile, OXBARROW_KELVANE_TEST_REPORT_AFTER for a report, both in
// seconds. Follows what was asked for, too. With each list of events.
void PollCaptureRequests();

// The running threads that make frames, as the system numbers them; the main thread first. Any
// thread.
std::vector<u32> ProfiledThreads();

}  // namespace settings_overlay
