// Keeps the chat program told, on a thread of its own: the chat program may hang, and a game must
// not.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>

#include "overlay/discord_presence.h"
#include "platform/local_service.h"

namespace DiscordPresence {

class Client {
 public:
  Client() : thread_([this] { Run(); }) {}
  ~Client();  // hangs up at once
  Client(const Client&) = delete;
  Client& operator=(const Client&) = delete;

  struct News {
    std::string clientId;  // empty: nothing is announced
    Activity activity;
    bool hangUpFirst = false;  // another application speaks now
  };
  // Takes the place of news that hasn't gone out yet. After a failure they are lost: the next ones
  // try again, but not within the same second.
  void Announce(News news);

  // Connected, or about to try.
  bool IsTalking();

 private:
  void Run();
  void Deliver(const News& news);
  bool Connect(const std::string& clientId);
  bool SendFrame(u32 opcode, const std::string& message);
  bool GreetingIsAccepted();
  void GiveUp();
  void HangUp();

  platform::LocalService service_;  // its thread talks, the destructor interrupts
  s64 lastFailureNanos_ = 0;        // its thread only; 0: none

  std::mutex mutex_;
  std::condition_variable arrival_;
  News news_;             // under mutex_
  bool waiting_ = false;  // under mutex_: news_ hasn't gone out
  bool stop_ = false;     // under mutex_
  std::atomic<bool> talking_{false};

  std::thread thread_;  // last: it uses all of the above
};

}  // namespace DiscordPresence
