/*
 * Holds what start-up announced and what the game has announced since, and hands the combination
 * that holds now to the client's thread. The game's id, while there is one, goes before the
 * default; SetClient must come before SetActivity, which is ignored without such an id. Reset
 * returns to the start-up activity, and after Shutdown announcements go nowhere until Initialize
 * makes a new client.
 */
#include "overlay/discord_presence.h"

#include <algorithm>
#include <chrono>
#include <iostream>
#include <optional>

#include "overlay/discord_client.h"

namespace DiscordPresence {
namespace {

struct Presence {
  std::string defaultClientId;
  Activity defaultActivity;
  std::optional<std::string> guestClientId;  // while the game announces itself
  Activity activity;
  std::optional<Client> client;

  void Announce(bool hangUpFirst) {
    if (!client) return;
    client->Announce({guestClientId.value_or(defaultClientId), activity, hangUpFirst});
  }
};

// Never destroyed: its thread may outlive main when the program ends early.
Presence& State() {
  static auto& presence = *new Presence;
  return presence;
}

bool IsClientId(const std::string& text) {
  return !text.empty() && text.size() <= 32 &&
         std::ranges::all_of(text, [](char letter) { return letter >= '0' && letter <= '9'; });
}

s64 UnixSeconds() {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return std::chrono::duration_cast<std::chrono::seconds>(now).count();
}

}  // namespace

void Initialize(const std::string& clientId, const std::string& details) {
  Presence& presence = State();
  presence.defaultClientId = IsClientId(clientId) ? clientId : "";
  presence.defaultActivity = {.details = details, .start = UnixSeconds()};
  presence.guestClientId.reset();
  presence.activity = presence.defaultActivity;
  // A second call keeps the running client and its thread and only announces anew.
  if (!presence.client) presence.client.emplace();
  presence.Announce(false);
}

void SetClient(const std::string& clientId) {
  Presence& presence = State();
  if (!IsClientId(clientId)) {
    std::cerr << "[runtime] Ignoring invalid Discord client ID from /dev/dolphin" << std::endl;
    return;
  }
  // The same id again changes nothing while the client talks, so the connection isn't torn down
  // for it. If the connection has failed, the repeated call is a new attempt.
  const bool known = presence.guestClientId == clientId;
  if (known && presence.client && presence.client->IsTalking()) return;
  presence.guestClientId = clientId;
  // The id is sent only in the handshake, so another one needs a new connection.
  presence.Announce(true);
}

void SetActivity(Activity activity) {
  Presence& presence = State();
  if (!presence.guestClientId) return;
  presence.activity = std::move(activity);
  presence.Announce(false);
}

void Reset() {
  Presence& presence = State();
  presence.guestClientId.reset();
  presence.activity = presence.defaultActivity;
  presence.Announce(true);
}

void Shutdown() { State().client.reset(); }

}  // namespace DiscordPresence
