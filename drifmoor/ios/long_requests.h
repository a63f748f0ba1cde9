// Requests to the game's sockets that may take long: connections, waiting for data, names.
//
// The sockets themselves never wait. So such a request is asked again and again, about once a
// millisecond, until it has its answer.
//
// Threads: main thread.
#pragma once

#include <functional>
#include <optional>

#include "ios/ios_device.h"

using LongRequest = std::function<std::optional<s32>()>;
// One whose answer is known already.
inline LongRequest AnswerWith(s32 code) {
  return [code] { return code; };
}

// Empty: the request is of another kind, and is answered at once by its device.
LongRequest PrepareLongRequest(s32 fd, const IosScalarRequest& request);
LongRequest PrepareLongRequest(s32 fd, const IosVectorRequest& request);

// The game's thread sleeps until the answer is there.
s32 WaitForAnswer(const LongRequest& request);
// The game's callback hears the answer.
void AnswerLater(LongRequest request, u32 callback, u32 argument);
