// Shows in the player's chat program what they are playing.
//
// Start-up announces the game itself; the game may take over with an application id and activities
// of its own. All calls return at once: a thread talks to the chat program, which may hang or not
// run at all. Main thread.
#pragma once

#include <string>

#include "platform/types.h"

namespace DiscordPresence {

struct Activity {
  std::string details;
  std::string state;
  std::string large_image;
  std::string large_text;
  std::string small_image;
  std::string small_text;
  s64 start = 0;  // Unix seconds; 0: none
  s64 end = 0;
  s32 party_size = 0;  // shown when both are positive
  s32 party_max = 0;
};

// An application id that isn't 1 to 32 digits counts as none: then nothing is announced until the
// game names one.
void Initialize(const std::string& clientId, const std::string& details);
void Shutdown();  // safe when never initialised

// ---- For the game

void SetClient(const std::string& clientId);  // an invalid one changes nothing
void SetActivity(Activity activity);          // only while a client id of the game holds
void Reset();                                 // back to what start-up announced

}  // namespace DiscordPresence
