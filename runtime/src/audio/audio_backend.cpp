#include "audio/audio_backend.h"

#include <SDL3/SDL.h>
#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <string_view>
#include <thread>
#include <utility>

#include "audio/audio_clock.h"
#include "diagnostics/player_messages.h"
#include "platform/big_endian.h"
#include "platform/environment.h"
#include "platform/precise_sleep.h"
#include "platform/thread.h"

namespace {

constexpr s64 kSecond = 1'000'000'000;
// For an output that is gone before all is opened anew, and for SDL to open or close.
constexpr s64 kPatience = 2 * kSecond;
constexpr u64 kMostQueuedMilliseconds = 2 * kSoundDelayMilliseconds;

std::atomic<bool> g_audioStarted{false};
std::atomic<u64> g_underruns{0};

// Where the sound breaks off or skips a part, this much is blended: a jump would be heard as a
// click.
constexpr u32 kBlendMilliseconds = 5;

// What the device takes at once. Without real-time rights, SDL's thread comes late on a busy
// desktop: in 20 s with all processors at work, PulseAudio had 16 to 58 gaps with SDL's own choice
// of half as much, and 7 to 9 with this. It costs 21 ms of delay, which are not noticed; a gap is.
u32 DeviceFrames(u32 rate) { return 2048 * std::max(1u, rate / 48000); }

void Write(const std::string& line) { std::fprintf(stderr, "[audio] %s\n", line.c_str()); }

std::string SdlFailure(std::string_view function) {
  return fmt::format("{} failed: {}", function, SDL_GetError());
}

std::vector<u32> DeviceIds() {
  int count = 0;
  SDL_AudioDeviceID* const ids = SDL_GetAudioPlaybackDevices(&count);
  std::vector<u32> devices(ids, ids + count);
  SDL_free(ids);
  return devices;
}

}  // namespace

AudioBackend& AudioBackend::Instance() {
  static AudioBackend& backend = *new AudioBackend;  // a driver that hangs may outlive main
  return backend;
}

void AudioBackend::ChangingReport::Write(const std::string& text) {
  if (text == last_) return;
  last_ = text;
  ::Write(text);
}

// On SDL's audio thread, when the device wants more than is queued. What is put now it still gets.
void AudioBackend::CountUnderruns(void* self, SDL_AudioStream* stream, int additional, int) {
  if (additional <= 0 || !g_audioStarted) return;
  ++g_underruns;
  static_cast<AudioBackend*>(self)->joint_.FadeOut(stream);
}

// ---- Where the sound breaks off

void AudioBackend::Joint::FadeOut(SDL_AudioStream* stream) {
  const u32 frames = blendFrames_;
  if (frames == 0 || ranDry_.exchange(true)) return;
  std::vector<f32> tail(frames * 2);
  for (u32 i = 0; i < frames; ++i) {
    const f32 level = static_cast<f32>(frames - 1 - i) / static_cast<f32>(frames);
    for (u32 side = 0; side < 2; ++side) tail[i * 2 + side] = last_[side] * level;
  }
  SDL_PutAudioStreamData(stream, tail.data(), static_cast<int>(tail.size() * sizeof(f32)));
}

void AudioBackend::Joint::Join(std::vector<f32>& sound) {
  const bool fromSilence = ranDry_.exchange(false);
  if (fromSilence || std::exchange(skipped_, false)) {
    for (u32 side = 0; side < 2; ++side) from_[side] = fromSilence ? 0 : last_[side].load();
    blendLeft_ = blendFrames_;
  }
  for (size_t i = 0; i < sound.size() && blendLeft_ != 0; i += 2, --blendLeft_) {
    const f32 old = static_cast<f32>(blendLeft_) / static_cast<f32>(blendFrames_);
    for (u32 side = 0; side < 2; ++side) sound[i + side] += (from_[side] - sound[i + side]) * old;
  }
  for (u32 side = 0; side < 2; ++side) last_[side] = sound[sound.size() - 2 + side];
}

void AudioBackend::Joint::Restart(u32 rate) {
  blendFrames_ = rate * kBlendMilliseconds / 1000;
  ranDry_ = true;
}

// ---- Opening and closing

// Wherever events are pumped. SDL moves the stream to another output by itself, and its driver
// locks up when it is closed amid that. So each loss starts the wait anew.
bool AudioBackend::WatchDevices(void* self, SDL_Event* event) {
  if (event->type == SDL_EVENT_AUDIO_DEVICE_REMOVED && !event->adevice.recording) {
    static_cast<AudioBackend*>(self)->lastRemoval_ = platform::SteadyNanos();
    static_cast<AudioBackend*>(self)->deviceLost_ = true;
  }
  return true;
}

void AudioBackend::Standstill::Restart() {
  queued_ = 0;
  since_ = platform::SteadyNanos();
}

bool AudioBackend::Standstill::Lasts(int queued) {
  const s64 now = platform::SteadyNanos();
  if (queued <= 0 || queued < queued_) since_ = now;
  queued_ = queued;
  return now - since_ > kPatience;
}

// The caller waits for a while, as SDL's events should rest meanwhile.
bool AudioBackend::RunAside(std::unique_lock<std::mutex>& lock, std::function<void()> work) {
  std::thread([this, work = std::move(work)] {
    platform::NameCurrentThread("Sound output");
    work();
    const std::lock_guard ending(mutex_);
    busy_ = false;
    ApplyGainLocked();  // it may have changed meanwhile
    done_.notify_all();
  }).detach();
  busy_ = true;
  return done_.wait_for(lock, std::chrono::nanoseconds(kPatience), [this] { return !busy_; });
}

bool AudioBackend::Init(u32 rate, u32 channels) {
  std::unique_lock lock(mutex_);
  if (busy_) return false;
  const s64 now = platform::SteadyNanos();
  const bool lost = deviceLost_ && now - lastRemoval_ > kPatience;
  if (!lost && stream_ && guestRate_ == rate && guestChannels_ == channels) return true;
  if (now < nextAttempt_) return false;
  nextAttempt_ = now + kSecond;
  if (lost) deviceLost_ = false;
  if (RunAside(lock, [=, this] { Open(rate, channels, lost); })) return stream_;
  const std::string hint =
      "The sound output doesn't answer. If the sound doesn't come back, start the game anew.";
  Write(hint);
  TellPlayer(hint);
  return false;
}

void AudioBackend::Open(u32 rate, u32 channels, bool anew) {
  CloseLocked();
  if (anew) {
    Write("the sound device is gone; looking for one anew");
    StopSubsystemLocked();
  }
  if (subsystem_ && DeviceIds() == uselessDevices_) return;
  if (!OpenLocked(rate, channels)) {
    CloseLocked();
    // The devices of a sound server that restarts are seen by a new start of SDL's sound alone.
    if (onServer_) StopSubsystemLocked();
    uselessDevices_ = subsystem_ ? DeviceIds() : std::vector<u32>{};
    return;
  }
  nextAttempt_ = 0;
  uselessDevices_.clear();
  const std::string_view driver = SDL_GetCurrentAudioDriver();
  onServer_ = driver != "alsa";
  // While the server restarts SDL would take the sound card for itself, and the whole desktop would
  // be without sound.
  SDL_SetHint(SDL_HINT_AUDIO_DRIVER, driver.data());
  openFailure_.Clear();
  guestRate_ = rate;
  guestChannels_ = channels;
  ReportOpenLocked();
}

// Floats at the device's own rate, which it plays as they are; else the guest's samples.
AudioBackend::Format AudioBackend::ChooseFormatLocked(u32 rate, u32 channels) {
  SDL_AudioSpec device;
  ownResampler_ = channels == 2 && !platform::IsSwitchedOn("OXBARROW_AUDIO_SDL_RESAMPLER") &&
                  SDL_GetAudioDeviceFormat(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &device, nullptr) &&
                  device.freq > 0 && resampler_.SetUp(rate, static_cast<u32>(device.freq));
  if (ownResampler_) return {SDL_AUDIO_F32LE, sizeof(f32), channels, static_cast<u32>(device.freq)};
  return {SDL_AUDIO_S16LE, sizeof(s16), channels, rate};
}

bool AudioBackend::OpenLocked(u32 rate, u32 channels) {
  const auto fail = [&](std::string_view function) {
    openFailure_.Write(SdlFailure(function));
    return false;
  };
  if (!subsystem_) {
    if (!SDL_InitSubSystem(SDL_INIT_AUDIO)) return fail("SDL_InitSubSystem(SDL_INIT_AUDIO)");
    subsystem_ = true;
    SDL_AddEventWatch(WatchDevices, this);
  }
  format_ = ChooseFormatLocked(rate, channels);
  SDL_SetHint(SDL_HINT_AUDIO_DEVICE_SAMPLE_FRAMES,
              std::to_string(DeviceFrames(format_.rate)).c_str());
  const SDL_AudioSpec wanted{static_cast<SDL_AudioFormat>(format_.sampleFormat),
                             static_cast<int>(format_.channels), static_cast<int>(format_.rate)};
  stream_ = SDL_OpenAudioDeviceStream(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &wanted, nullptr, nullptr);
  if (!stream_) return fail("SDL_OpenAudioDeviceStream");
  if (!SDL_ResumeAudioStreamDevice(stream_)) return fail("SDL_ResumeAudioStreamDevice");
  if (!SDL_SetAudioStreamGain(stream_, EffectiveGainLocked()))
    return fail("SDL_SetAudioStreamGain");
  joint_.Restart(ownResampler_ ? format_.rate : 0);
  standstill_.Restart();
  SDL_SetAudioStreamGetCallback(stream_, CountUnderruns, this);
  QueueSilenceLocked();
  return true;
}

// The game's sound arrives unevenly. From an empty queue the first seconds would be full of gaps.
// The device takes its first part at once, so that much more than the usual length is half of it.
void AudioBackend::QueueSilenceLocked() {
  const u64 frames =
      u64{format_.rate} * kSoundDelayMilliseconds / 1000 + DeviceFrames(format_.rate) / 2;
  const std::vector<u8> silence(frames * format_.channels * format_.sampleBytes);
  SDL_PutAudioStreamData(stream_, silence.data(), static_cast<int>(silence.size()));
}

void AudioBackend::CloseLocked() {
  if (stream_) SDL_DestroyAudioStream(stream_);
  stream_ = nullptr;
  draining_ = false;
  guestRate_ = guestChannels_ = 0;
}

void AudioBackend::StopSubsystemLocked() {
  if (!std::exchange(subsystem_, false)) return;
  SDL_RemoveEventWatch(WatchDevices, this);
  SDL_QuitSubSystem(SDL_INIT_AUDIO);
}

void AudioBackend::ReportOpenLocked() {
  const SDL_AudioDeviceID id = SDL_GetAudioStreamDevice(stream_);
  SDL_AudioSpec device{};
  int deviceFrames = 0;
  SDL_GetAudioDeviceFormat(id, &device, &deviceFrames);
  const auto orUnknown = [](const char* text) { return text ? text : "unknown"; };
  Write(fmt::format(
      "[audio-backend] playback stream open rate={} channels={} gain={:g} driver={} device={} "
      "output_rate={} output_channels={} output_format={} device_frames={} stream_rate={} "
      "stream_format={} host_resampler={}",
      guestRate_, guestChannels_, EffectiveGainLocked(), orUnknown(SDL_GetCurrentAudioDriver()),
      orUnknown(SDL_GetAudioDeviceName(id)), device.freq, device.channels,
      static_cast<u32>(device.format), deviceFrames, format_.rate, format_.sampleFormat,
      ownResampler_ ? "polyphase-kaiser-128" : "sdl"));
}

bool AudioBackend::Shutdown() {
  std::unique_lock lock(mutex_);
  return !busy_ && RunAside(lock, [this] {
    CloseLocked();
    StopSubsystemLocked();
    queueFullReported_ = false;
  });
}

// ---- Sound

bool AudioBackend::PushWiiAiSamplesBE16(const u8* bytes, u64 count) {
  if (!bytes || count == 0) return false;
  const std::lock_guard lock(mutex_);
  if (busy_ || !stream_ || count < 2) return false;
  const u64 frames = count / 4;
  samples_.resize(frames * 2);
  for (u64 i = 0; i < frames; ++i) {
    samples_[i * 2] = LoadBigEndian<s16>(bytes + i * 4 + 2);
    samples_[i * 2 + 1] = LoadBigEndian<s16>(bytes + i * 4);
  }
  if (!QueueFramesLocked(frames)) return false;
  firstSounds_.Note(samples_.data(), frames, frames * 4, guestRate_, stream_,
                    EffectiveGainLocked());
  return true;
}

bool AudioBackend::QueueFramesLocked(u64 frames) {
  u64 bytes = frames * 2 * sizeof(s16);
  if (ownResampler_) {
    floatSamples_.resize(samples_.size());
    std::transform(samples_.begin(), samples_.end(), floatSamples_.begin(),
                   [](s16 sample) { return static_cast<f32>(sample) * 0x1p-15f; });
    resampled_.clear();
    resampler_.Process(floatSamples_.data(), frames, resampled_);
    bytes = resampled_.size() * sizeof(f32);
  }
  if (bytes == 0) return true;
  if (!HasRoomLocked(bytes)) {
    joint_.Skip();
    return true;
  }
  if (ownResampler_) joint_.Join(resampled_);
  const void* const data =
      ownResampler_ ? static_cast<const void*>(resampled_.data()) : samples_.data();
  if (!SDL_PutAudioStreamData(stream_, data, static_cast<int>(bytes))) {
    pushFailure_.Write(SdlFailure("SDL_PutAudioStreamData"));
    return false;
  }
  pushFailure_.Clear();
  g_audioStarted = true;
  ReportQueueLocked();
  return true;
}

// A fuller queue would only make everything later. What is too much goes in one piece, down to the
// usual length: just below the limit, the next uneven moment would tear the next hole.
bool AudioBackend::HasRoomLocked(u64 bytes) {
  const int queued = SDL_GetAudioStreamQueued(stream_);
  if (standstill_.Lasts(queued)) deviceLost_ = true;
  const u64 limit = u64{format_.sampleBytes} * format_.channels * format_.rate *
                    (draining_ ? kSoundDelayMilliseconds : kMostQueuedMilliseconds) / 1000;
  draining_ = queued >= 0 && static_cast<u64>(queued) + bytes > limit;
  if (!draining_) return true;
  if (!queueFullReported_) {
    queueFullReported_ = true;
    Write(fmt::format("output queue full ({}/{} bytes); dropping blocks to preserve continuity",
                      queued, limit));
  }
  return false;
}

void AudioBackend::ReportQueueLocked() {
  const s64 now = platform::SteadyNanos();
  if (nextQueueReport_ == 0) nextQueueReport_ = now + 10 * kSecond;
  if (now < nextQueueReport_) return;
  nextQueueReport_ = now + 10 * kSecond;
  Write(fmt::format("[audio-backend] last_10s underruns={} queued_bytes={}",
                    g_underruns.exchange(0), SDL_GetAudioStreamQueued(stream_)));
}

f64 AudioBackend::QueuedSeconds() {
  const std::lock_guard lock(mutex_);
  const int queued = !busy_ && stream_ ? SDL_GetAudioStreamQueued(stream_) : -1;
  if (queued < 0) return -1;
  return static_cast<f64>(queued) /
         (f64{1} * format_.sampleBytes * format_.channels * format_.rate);
}

void AudioBackend::Resume() {
  const std::lock_guard lock(mutex_);
  if (busy_ || !stream_) return;
  if (SDL_GetAudioStreamQueued(stream_) == 0) QueueSilenceLocked();
  standstill_.Restart();
}

void AudioBackend::FirstSounds::Note(const s16* samples, u64 frames, u64 bytes, u32 rate,
                                     SDL_AudioStream* stream, f32 gain) {
  constexpr u32 kReportedSeconds = 4;
  if (seconds_ == kReportedSeconds) return;
  const auto queued = [&] { return SDL_GetAudioStreamQueued(stream); };
  if (!anyBlock_) {
    Write(fmt::format("[audio-backend] first Wii BE PCM queued bytes={} queued={} gain={:g}", bytes,
                      queued(), gain));
  }
  anyBlock_ = true;
  int peak = 0;
  for (u64 i = 0; i < frames * 2; ++i) peak = std::max(peak, std::abs(int{samples[i]}));
  if (!anySound_ && peak == 0) return;
  if (!anySound_) {
    Write(fmt::format("[audio-backend] first nonzero Wii PCM peak={} bytes={} queued={} gain={:g}",
                      peak, bytes, queued(), gain));
  }
  anySound_ = true;
  peak_ = std::max(peak_, peak);
  frames_ += frames;
  if (frames_ < rate) return;
  // Whether the device is paused would be worth a word, but to ask means to wait for its thread.
  Write(fmt::format("[audio-backend] Wii PCM second={} peak={} queued={} gain={:g}", ++seconds_,
                    peak_, queued(), gain));
  frames_ = 0;
  peak_ = 0;
}

// ---- Volume

void AudioBackend::SetMasterVolume(f32 volume) {
  const std::lock_guard lock(mutex_);
  gain_ = volume < 0 ? 0 : volume < 1 ? volume : 1;  // what isn't a number counts as full volume
  ApplyGainLocked();
}

void AudioBackend::SetMuted(bool muted) {
  const std::lock_guard lock(mutex_);
  muted_ = muted;
  ApplyGainLocked();
}

void AudioBackend::ApplyGainLocked() {
  if (busy_ || !stream_) return;
  if (!SDL_SetAudioStreamGain(stream_, EffectiveGainLocked())) {
    gainFailure_.Write(SdlFailure("SDL_SetAudioStreamGain"));
  }
}
