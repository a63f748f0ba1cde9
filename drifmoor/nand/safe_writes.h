// Writes to existing files that no crash can tear.
//
// The game writes to a copy beside the file, the write shadow. Closing flushes the shadow to the
// disc and puts it in the file's place, in one step. Whatever goes wrong before leaves the file as
// it was. A shadow that an interrupted run left behind is discarded by the next write, unless it
// holds the only data of the system save.
//
// Threads: main thread.
#pragma once

#include <filesystem>
#include <system_error>

#include "platform/types.h"

struct WriteShadow {
  enum Outcome {
    kOpened,
    kStaleShadowStays,  // it can't be removed: `error` tells why
    kNotSeeded,         // likewise
    kNotOpened,
  };
  Outcome outcome;
  s32 fd = 0;
  std::error_code error;
};
WriteShadow OpenWriteShadow(const std::filesystem::path& path);

// The file or its shadow is open.
bool IsOpenOrShadowed(const std::filesystem::path& path);

// The system save is blank, and a stale shadow has what it should hold.
bool ShadowHoldsOnlyData(const std::filesystem::path& path);

// Closes a file and answers with a NandResult: what was written is on the disc, under the name that
// the game knows, or it failed. `reportUnknown`: a descriptor that isn't open is an error.
s32 CommitAndCloseFd(const char* tag, s32 fd, bool reportUnknown);
