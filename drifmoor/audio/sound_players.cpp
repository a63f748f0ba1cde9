// The game has a player for each kind of sound. Here the volumes that the user has chosen come in.
#include <algorithm>

#include "audio/music_attenuation.h"
#include "config/game_services.h"
#include "drifmoor/audio/functions.h"
#include "drifmoor/guest_field.h"

namespace {

// Only the call matters; the value is never read.
[[maybe_unused]] const bool kUsed = GameServices::Use(GameService::SoundVolumes);

constexpr u32 kPlayerBytes = 92;

using MusicAttenuation::SoundKind;
// Indexed by a player's place in the game's array, so the order is fixed: the player at offset 276
// = 3 * 92 is a sound effect.
constexpr SoundKind kKinds[] = {
    SoundKind::Music,        SoundKind::Ui,           SoundKind::SoundEffects,
    SoundKind::SoundEffects, SoundKind::SoundEffects, SoundKind::SoundEffects,
    SoundKind::SoundEffects, SoundKind::Ui,           SoundKind::Voices,
    SoundKind::Voices,       SoundKind::Voices,
};

// 0: not made yet.
u32 FirstPlayer() {
  constexpr Field<u32> kSoundSystem{0x809C2898};
  const u32 system = kSoundSystem;
  const u32 archive = system != 0 ? Memory::Read32(system + 0x5BC) : 0;
  return archive != 0 ? Memory::Read32(archive + 0x34) : 0;
}

}  // namespace

void SoundPlayerSetVolume_800a35e0(u32 player, f32 volume) {
  // Negative volumes and NaN become 0, and more than 1 becomes 1.
  volume = volume > 0 ? std::min(volume, 1.0f) : 0;
  const u32 first = FirstPlayer();
  // A player below the first wraps round to a huge offset and fails the range check. Such players
  // still get their clamped volume, without the user's share.
  const u32 offset = player - first;
  if (first != 0 && offset % kPlayerBytes == 0 && offset / kPlayerBytes < std::size(kKinds)) {
    volume *= MusicAttenuation::VolumeOf(kKinds[offset / kPlayerBytes]);
  }
  Memory::WriteFloat32(player + 0x2C, volume);
}
