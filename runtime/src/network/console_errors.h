// The codes in which the console's network devices answer.
#pragma once

#include "platform/types.h"

namespace NetworkHle {

enum NetworkCode : s32 {
  kBadSocket = -8,
  kBadRequest = -28,  // missing, short or unmapped buffers, and values that can't be
  kNoSocketLeft = -33,
  kTimedOut = -40,
};

// From the host's number (<cerrno>). A transfer of data has an own code for "nothing there yet".
s32 TranslateSocketError(int error, bool transfer);

// One line, "[net] " and the text, of at most 511 bytes.
[[gnu::format(printf, 1, 2)]] void NetFail(const char* format, ...);

}  // namespace NetworkHle
