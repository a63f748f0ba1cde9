/*
 * Hands messages from any thread to whoever shows them, through one locked queue. Telling appends
 * at the back and taking removes from the front, so each message is given out once, in order, and
 * an empty queue answers without waiting.
 */
#include "diagnostics/player_messages.h"

#include <deque>
#include <mutex>

namespace {

struct Waiting {
  std::mutex mutex;
  std::deque<std::string> messages;  // under mutex
};

Waiting& Messages() {
  static auto& waiting = *new Waiting;  // threads may outlive main
  return waiting;
}

}  // namespace

void TellPlayer(std::string message) {
  const std::lock_guard lock(Messages().mutex);
  Messages().messages.push_back(std::move(message));
}

std::optional<std::string> TakePlayerMessage() {
  const std::lock_guard lock(Messages().mutex);
  if (Messages().messages.empty()) return std::nullopt;
  std::string oldest = std::move(Messages().messages.front());
  Messages().messages.pop_front();
  return oldest;
}
