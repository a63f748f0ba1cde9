// The volumes of kinds of sound, and whether other programs play music meanwhile.
//
// The settings show and store them. A game that mixes its own sound doesn't ask for them; then
// neither changes what is heard.
//
// Threads: any.
#pragma once

#include "platform/types.h"

namespace MusicAttenuation {

// The first call with true starts to watch other players, for as long as the program runs.
void SetEnabled(bool enabled);

// Up to date within a quarter of a second.
bool IsExternalMediaPlaying();
bool IsMediaControlAvailable();               // the desktop tells us
bool IsMediaControlInitializationComplete();  // whether it does is known

// Limited to 0..1; what isn't a number counts as 0.
void SetMusicVolume(f32 volume);
void SetSoundEffectsVolume(f32 volume);
void SetUiVolume(f32 volume);
void SetVoicesVolume(f32 volume);

// How loud a kind of sound is to be now. Music is silent while it gives way to other programs.
enum class SoundKind { Music, SoundEffects, Ui, Voices };
f32 VolumeOf(SoundKind kind);

}  // namespace MusicAttenuation
