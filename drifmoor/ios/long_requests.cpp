/*
 * Turns slow socket requests into closures that can be asked for their answer without blocking: an
 * empty optional means ask again, a number is the answer. The Prepare functions check the guest's
 * input, read it once and fix a deadline where there is one. WaitForAnswer asks in a loop and
 * sleeps between tries, while AnswerLater puts the closure on a shared list that DeliverAnswers
 * goes through as the network completion hook.
 */
#include "drifmoor/ios/long_requests.h"

#include <limits>
#include <vector>

#include "drifmoor/ios/name_requests.h"
#include "drifmoor/os/sleep.h"
#include "ios/guest_completions.h"
#include "network/network_devices.h"
#include "network/socket_address.h"
#include "network/socket_poll.h"
#include "network/socket_table.h"
#include "platform/precise_sleep.h"

namespace {

using namespace NetworkHle;
using RuntimeHle::IoVector;

// In nanoseconds, as platform::SteadyNanos counts.
constexpr s64 kMillisecond = 1'000'000;

struct WaitingCallback {
  LongRequest request;
  u32 callback, argument;
};
// Allocated once and never freed, so no destructor runs over waiting requests when the program
// ends.
std::vector<WaitingCallback>& Waiting() {
  static auto& waiting = *new std::vector<WaitingCallback>;
  return waiting;
}

bool DeliverAnswers(CpuContext*) {
  // Each request is asked once per pass, and one that answers is queued and erased in the same
  // step, so its callback is queued only once. The result tells whether any was answered.
  return std::erase_if(Waiting(), [](const WaitingCallback& waiting) {
           const std::optional<s32> answer = waiting.request();
           if (answer) NandQueueIosCallback(waiting.callback, *answer, waiting.argument);
           return answer.has_value();
         }) != 0;
}

// ---- Connections

s32 ConnectFailed(u32 fd, const platform::InternetAddress& address, s32 result) {
  // The host's first number is in the top byte: 0x7F000001 is logged as 127.0.0.1.
  NetFail("SO_CONNECT fd=%u -> %u.%u.%u.%u:%u FAILED wii=%d", fd, address.host >> 24,
          address.host >> 16 & 0xFF, address.host >> 8 & 0xFF, address.host & 0xFF, address.port,
          result);
  return SetLastSocketError(result);
}

std::optional<s32> ContinueConnect(u32 fd, u32 id, const platform::InternetAddress& address,
                                   s64 deadline) {
  constexpr s32 kInProgress = -26, kStillTrying = -7, kConnected = -30, kGone = -56;
  // Looked up afresh on every try, since the game may have closed the socket meanwhile. The id
  // tells it from a newer socket that got the same descriptor.
  WiiSocket* const socket = GetWiiSocket(fd);
  if (!socket || socket->id != id) return SetLastSocketError(kGone);
  s32 result = kInProgress;
  // The first try connects at once. While an attempt is under way, connect is called again only
  // when the socket can be written to; the wait of 0 just looks.
  if (!socket->connecting || socket->native.WaitFor(platform::Socket::kWriteNormal, 0)) {
    result = ConnectWiiSocket(*socket, address);
  }
  if (result == kInProgress || result == kStillTrying) {
    if (platform::SteadyNanos() < deadline) return std::nullopt;
    result = kTimedOut;
  }
  // A repeated connect may report -30 instead of 0 once the connection stands, so both count as
  // success.
  if (result == 0 || result == kConnected) {
    socket->peer = address;
    return SetLastSocketError(0);
  }
  return ConnectFailed(fd, address, result);
}

LongRequest PrepareConnect(const IoVector& input) {
  constexpr s64 kPatience = 10'000 * kMillisecond;
  if (!Accepts(input, 16)) return AnswerWith(kBadRequest);
  const u32 fd = WordAt(input, 0);
  const WiiSocket* const socket = GetWiiSocket(fd);
  if (!socket) return AnswerWith(kBadSocket);
  if (socket->guestNonBlocking) return {};
  // Holds the id and not the socket's pointer, which may be stale by the next try. Once `ended` is
  // set, the answer is a timeout without another attempt.
  return [fd, id = socket->id, ended = socket->attemptsEnded, address = ReadWiiSockAddr(input, 8),
          deadline = platform::SteadyNanos() + kPatience] {
    return *ended ? ConnectFailed(fd, address, kTimedOut)
                  : ContinueConnect(fd, id, address, deadline);
  };
}

// ---- Waiting for data

// Negative: for ever. 0: only to look, which takes no time.
LongRequest PreparePoll(const IoVector& input, const IoVector& list) {
  if (!Accepts(input, 8) || !Accepts(list, 12)) return AnswerWith(kBadRequest);
  // The high word comes first: 0 and 5000 make 5000 ms, and two words of 0xFFFFFFFF make -1, which
  // waits for ever.
  const s64 milliseconds = static_cast<s64>(u64{WordAt(input, 0)} << 32 | WordAt(input, 4));
  if (milliseconds == 0) return {};
  constexpr s64 kNever = std::numeric_limits<s64>::max();
  const s64 now = platform::SteadyNanos();
  // The bound keeps the sum below from overflowing. A wait too long for it counts as one without
  // end.
  const bool hasEnd = milliseconds > 0 && milliseconds < (kNever - now) / kMillisecond;
  const s64 deadline = hasEnd ? now + milliseconds * kMillisecond : kNever;
  return [list, deadline]() -> std::optional<s32> {
    const s32 ready = PollWiiSockets(list);
    // Anything but 0 ends the wait at once, errors included. After the deadline the 0 itself is
    // the answer.
    if (ready == 0 && platform::SteadyNanos() < deadline) return std::nullopt;
    return ready;
  };
}

}  // namespace

LongRequest PrepareLongRequest(s32 fd, const IosScalarRequest& request) {
  enum Code : u32 { kConnect = 4, kPoll = 11, kHostByName = 17, kParseAddress = 21 };
  if (!IsSocketDevice(fd)) return {};
  const IoVector input{request.input, request.inputLength};
  const IoVector output{request.output, request.outputLength};
  switch (request.code) {
    case kConnect: return PrepareConnect(input);
    case kPoll: return PreparePoll(input, output);
    case kHostByName: return PrepareHostByName(input, output);
    case kParseAddress: return PrepareHostAddress(input, output);
    default: return {};
  }
}

LongRequest PrepareLongRequest(s32 fd, const IosVectorRequest& request) {
  constexpr u32 kAddressInfo = 24;
  if (!IsSocketDevice(fd) || request.code != kAddressInfo) return {};
  const auto vectors = GuestVectors::Read(request);
  return vectors ? PrepareAddressInfo(*vectors) : AnswerWith(kBadRequest);
}

s32 WaitForAnswer(const LongRequest& request) {
  constexpr u64 kTicksPerMillisecond = 60'750;
  for (;;) {
    if (const std::optional<s32> answer = request()) return *answer;
    // Taken before the guest's sleep, so time spent there counts. If SleepTicks returns at once,
    // SleepUntil still keeps this loop from spinning.
    const s64 next = platform::SteadyNanos() + kMillisecond;
    SleepTicks(kTicksPerMillisecond);
    platform::SleepUntil(next);  // where the game's threads can't be switched
  }
}

void AnswerLater(LongRequest request, u32 callback, u32 argument) {
  g_networkCompletionHook = DeliverAnswers;
  Waiting().push_back({std::move(request), callback, argument});
}
