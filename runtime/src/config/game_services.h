// What the game asks of the host beyond the console itself, and what its settings therefore reach.
//
// The library functions through which a game asks are linked with that game only. Their file says so
// before main, so that a new Config.toml, the log and the settings panel agree about what works:
//
//   const bool kUsed = GameServices::Use(GameService::SoundVolumes);
#pragma once

enum class GameService {
  SoundVolumes,    // of each kind of sound
  Controllers,     // gamepads and real remotes, their buttons and their vibration
  PostProcessing,  // which of its effects the player wants
};

namespace GameServices {

bool Use(GameService service);  // true
bool IsUsed(GameService service);

}  // namespace GameServices
