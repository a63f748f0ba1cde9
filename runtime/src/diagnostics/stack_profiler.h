// A sampling profiler inside the program: for some time it notes the call stacks of chosen threads
// a thousand times a second, and writes them to a file.
//
// The status is for the player. Any thread.
#pragma once

#include <array>
#include <filesystem>
#include <string>
#include <vector>

#include "platform/types.h"

namespace StackProfiler {

// What the program has done so far, to see beside the stacks what a slow moment was busy with:
// frames presented, bytes read from the disc, bytes of textures uploaded, pipelines created.
using Counters = std::array<u64, 4>;

// Profiles these threads in the background and writes stack_profile_<time>.txt into the folder,
// beside a list of the functions in which the time went. False: no threads, or a profile is under
// way.
bool Start(std::vector<u32> threads, f64 seconds, std::filesystem::path folder,
           Counters (*readCounters)());
// Ends the profile that is under way early and waits for its files: the program is about to end.
void Finish();
bool IsRunning();
std::string Status();
bool SavedLast();  // the last profile is complete in its folder

}  // namespace StackProfiler
