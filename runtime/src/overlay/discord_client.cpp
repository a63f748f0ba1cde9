/*
 * Passes news from the main thread to the chat program over a local service. Announce leaves them
 * in a single slot under the mutex, and the thread in Run takes them out and lets Deliver connect
 * where needed and send. All sending and receiving happens on that thread; a failure closes the
 * connection and starts a rest of one second.
 */
#include "overlay/discord_client.h"

#include <utility>

#include "overlay/discord_messages.h"
#include "platform/precise_sleep.h"
#include "platform/process.h"
#include "platform/thread.h"

namespace DiscordPresence {
namespace {

// Frames begin with opcode and length, both little-endian like this machine.
enum Opcode : u32 { kHandshake = 0, kFrame = 1 };
struct FrameHeader {
  u32 opcode;
  u32 length;
};

constexpr int kServices = 10;
constexpr int kPatience = 1000;  // milliseconds for each message
constexpr s64 kRestNanos = 1'000'000'000;
constexpr u32 kLargestReply = 1 << 20;

}  // namespace

// Setting stop_ under the mutex keeps Run from missing it between check and wait; Interrupt is for
// a thread that is busy with the service instead.
Client::~Client() {
  {
    const std::lock_guard lock(mutex_);
    stop_ = true;
  }
  arrival_.notify_one();
  service_.Interrupt();
  thread_.join();
}

void Client::Announce(News news) {
  {
    const std::lock_guard lock(mutex_);
    // A hang-up that hasn't gone out survives being replaced: SetClient followed at once by
    // SetActivity may send one message, but still over a new connection.
    const bool hangUp = waiting_ && news_.hangUpFirst;
    news_ = std::move(news);
    news_.hangUpFirst |= hangUp;
    waiting_ = true;
  }
  arrival_.notify_one();
}

bool Client::IsTalking() {
  const std::lock_guard lock(mutex_);
  return waiting_ || talking_;
}

void Client::Run() {
  platform::NameCurrentThread("Kelvane presence");
  for (;;) {
    News news;
    {
      std::unique_lock lock(mutex_);
      arrival_.wait(lock, [this] { return waiting_ || stop_; });
      if (stop_) return;
      news = std::exchange(news_, {});
      waiting_ = false;
      // Set in the same lock that clears waiting_, so IsTalking sees no gap between the two.
      talking_ = true;
    }
    Deliver(news);
  }
}

void Client::Deliver(const News& news) {
  if (news.hangUpFirst) service_.Close();
  if (news.clientId.empty()) return HangUp();
  // HangUp and not GiveUp: a Connect refused during the rest must not start the rest anew.
  if (!service_.IsOpen() && !Connect(news.clientId)) return HangUp();
  service_.Drain();
  if (!SendFrame(kFrame, ActivityMessage(news.activity, platform::ProcessId()))) GiveUp();
}

bool Client::Connect(const std::string& clientId) {
  const s64 now = platform::SteadyNanos();
  if (lastFailureNanos_ != 0 && now - lastFailureNanos_ < kRestNanos) return false;
  lastFailureNanos_ = 0;
  for (int i = 0; i < kServices && !service_.IsOpen(); ++i) {
    service_.Open(platform::ServiceFolder() / ("discord-ipc-" + std::to_string(i)));
  }
  if (service_.IsOpen() && SendFrame(kHandshake, HandshakeMessage(clientId)) &&
      GreetingIsAccepted()) {
    return true;
  }
  GiveUp();
  return false;
}

bool Client::SendFrame(u32 opcode, const std::string& message) {
  const FrameHeader header{opcode, static_cast<u32>(message.size())};
  std::string frame(reinterpret_cast<const char*>(&header), sizeof header);
  frame += message;
  return service_.Send(frame.data(), frame.size(), kPatience);
}

bool Client::GreetingIsAccepted() {
  FrameHeader header;
  if (!service_.Receive(&header, sizeof header, kPatience)) return false;
  // Checked before the string is made, so a wrong length can't ask for more than 1 MiB.
  if (header.opcode != kFrame || header.length > kLargestReply) return false;
  std::string reply(header.length, '\0');
  return service_.Receive(reply.data(), reply.size(), kPatience) &&
         reply.find("\"evt\":\"READY\"") != reply.npos;
}

void Client::GiveUp() {
  lastFailureNanos_ = platform::SteadyNanos();
  HangUp();
}

void Client::HangUp() {
  service_.Close();
  talking_ = false;
}

}  // namespace DiscordPresence
