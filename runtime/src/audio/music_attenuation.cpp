/*
 * Keeps four volumes and the state of other players in atomics, so that threads read them without
 * a lock. A detached thread polls the media sessions and sets the flags; SetEnabled starts it
 * once, and VolumeOf combines its result with the stored volumes.
 */
#include "audio/music_attenuation.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <thread>

#include "platform/media_sessions.h"
#include "platform/thread.h"

namespace MusicAttenuation {

namespace {

std::atomic<bool> g_enabled{false};
std::atomic<bool> g_externalMediaPlaying{false};
std::atomic<bool> g_mediaControlAvailable{false};
std::atomic<bool> g_mediaControlInitializationComplete{false};

std::atomic<f32> g_musicVolume{1};
std::atomic<f32> g_soundEffectsVolume{1};
std::atomic<f32> g_uiVolume{1};
std::atomic<f32> g_voicesVolume{1};

void MonitorMediaSessions() {
  platform::NameCurrentThread("media monitor");
  std::optional<platform::MediaSessions> sessions;
  try {
    sessions.emplace();
  } catch (const std::runtime_error& error) {
    std::fprintf(stderr, "[audio] media-session monitoring unavailable: %s\n", error.what());
    // Set on failure too: complete without available means that the desktop can't tell.
    g_mediaControlInitializationComplete = true;
    return;
  }
  // Set before completeness, so a reader who sees the start-up complete also sees its result.
  g_mediaControlAvailable = true;
  g_mediaControlInitializationComplete = true;
  for (;;) {
    g_externalMediaPlaying = sessions->AnyPlaying();
    std::this_thread::sleep_for(std::chrono::milliseconds(250));
  }
}

// The comparison is false for NaN, which thus becomes 0; 1.5 becomes 1.
void Store(std::atomic<f32>& to, f32 volume) { to = volume > 0 ? std::min(volume, 1.0f) : 0; }

}  // namespace

void SetEnabled(bool enabled) {
  static std::once_flag started;
  if (enabled) {
    // Never joined: it touches nothing but the flags above, and may wait for another program when
    // this one ends.
    std::call_once(started, [] { std::thread(MonitorMediaSessions).detach(); });
  }
  // Switching off clears only this flag; the thread polls on, so switching on again finds a fresh
  // state.
  g_enabled = enabled;
}

bool IsExternalMediaPlaying() { return g_externalMediaPlaying; }
bool IsMediaControlAvailable() { return g_mediaControlAvailable; }
bool IsMediaControlInitializationComplete() { return g_mediaControlInitializationComplete; }

void SetMusicVolume(f32 volume) { Store(g_musicVolume, volume); }
void SetSoundEffectsVolume(f32 volume) { Store(g_soundEffectsVolume, volume); }
void SetUiVolume(f32 volume) { Store(g_uiVolume, volume); }
void SetVoicesVolume(f32 volume) { Store(g_voicesVolume, volume); }

f32 VolumeOf(SoundKind kind) {
  switch (kind) {
    // The stored volume is left alone, so music returns at its old level when the other player
    // stops.
    case SoundKind::Music: return g_enabled && g_externalMediaPlaying ? 0 : g_musicVolume.load();
    case SoundKind::SoundEffects: return g_soundEffectsVolume;
    case SoundKind::Ui: return g_uiVolume;
    case SoundKind::Voices: return g_voicesVolume;
  }
  return 1;
}

}  // namespace MusicAttenuation
