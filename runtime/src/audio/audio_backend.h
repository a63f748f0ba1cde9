// The program's one sound output: a stream on the default playback device.
//
// It is fed in real time and never waits. Usually as much is queued as the sound's delay. When it
// has become twice as much, because the device stood still, the sound skips a part. Where it does,
// and around a gap, it is blended: nothing clicks. Without a device nothing is heard: about once a
// second it looks whether there are others now, and each reason is told once. A sound server that
// restarts is found again the same way.
//
// Threads: any; a mutex orders the calls. SDL's audio thread only counts when it ran dry. Opening
// and closing have a thread of their own, as a sound driver can hang: that costs the sound, not the
// game.
#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "audio/audio_resampler.h"

struct SDL_AudioStream;
union SDL_Event;

class AudioBackend {
 public:
  static AudioBackend& Instance();

  // Sees to it that a stream is open for this kind of sound. False: there is none now, or not yet.
  bool Init(u32 rate, u32 channels);

  // Frames as the console's memory holds them: big-endian, the right channel first. Incomplete ones
  // at the end are left out. False: the stream took nothing.
  bool PushWiiAiSamplesBE16(const u8* bytes, u64 count);

  f64 QueuedSeconds();  // -1 without a stream

  // After a pause of the game: if the queue has run dry, it gets the reserve of a new stream.
  void Resume();

  // The volume is limited to 0..1. Both hold for streams opened later, too.
  void SetMasterVolume(f32 volume);
  void SetMuted(bool muted);

  bool Shutdown();  // false: SDL's sound hangs, or still opens or closes

 private:
  // What a stream is given, which need not be what the device plays.
  struct Format {
    u32 sampleFormat = 0;  // SDL's number
    u32 sampleBytes = 0;
    u32 channels = 0;
    u32 rate = 0;
  };

  // A line that is written only when it says something new.
  class ChangingReport {
   public:
    void Write(const std::string& text);
    void Clear() { last_.clear(); }

   private:
    std::string last_;
  };

  // What the first sounds look like, for reports of silence.
  class FirstSounds {
   public:
    void Note(const s16* samples, u64 frames, u64 bytes, u32 rate, SDL_AudioStream* stream,
              f32 gain);

   private:
    bool anyBlock_ = false;
    bool anySound_ = false;
    u32 seconds_ = 0;  // reported
    u64 frames_ = 0;
    int peak_ = 0;
  };

  // Where the sound skips a part, runs dry or comes back. Only for sound that we resample.
  class Joint {
   public:
    void Restart(u32 rate);
    void Skip() { skipped_ = true; }
    void Join(std::vector<f32>& sound);     // the next piece, left and right in turn; never empty
    void FadeOut(SDL_AudioStream* stream);  // SDL's audio thread: there is nothing left to play

   private:
    u32 blendFrames_ = 0;
    std::atomic<bool> ranDry_{true};
    std::atomic<f32> last_[2] = {};  // the newest frame
    bool skipped_ = false;
    f32 from_[2] = {};
    u32 blendLeft_ = 0;  // frames of the blend that are still to come
  };

  // Notices that the device takes nothing any more: some sound servers end without a word.
  class Standstill {
   public:
    void Restart();
    bool Lasts(int queued);  // asked before each piece

   private:
    int queued_ = 0;
    s64 since_ = 0;
  };

  static bool WatchDevices(void* self, SDL_Event* event);
  static void CountUnderruns(void* self, SDL_AudioStream* stream, int additional, int total);

  // Runs it on a thread of its own, which then owns all that the mutex guards. False: it takes
  // long, and goes on by itself.
  bool RunAside(std::unique_lock<std::mutex>& lock, std::function<void()> work);
  void Open(u32 rate, u32 channels, bool anew);
  void StopSubsystemLocked();
  bool OpenLocked(u32 rate, u32 channels);
  Format ChooseFormatLocked(u32 rate, u32 channels);
  void QueueSilenceLocked();
  void CloseLocked();
  void ReportOpenLocked();
  bool QueueFramesLocked(u64 frames);  // of samples_
  bool HasRoomLocked(u64 bytes);
  void ReportQueueLocked();
  void ApplyGainLocked();
  f32 EffectiveGainLocked() const { return muted_ ? 0 : gain_.load(); }

  std::atomic<bool> deviceLost_{false};
  std::atomic<s64> lastRemoval_{0};
  std::atomic<f32> gain_{1};
  std::atomic<bool> muted_{false};
  std::mutex mutex_;   // guards everything below
  bool busy_ = false;  // what follows belongs to the thread of RunAside
  std::condition_variable done_;
  bool subsystem_ = false;  // SDL's sound is running
  SDL_AudioStream* stream_ = nullptr;
  Format format_;
  u32 guestRate_ = 0, guestChannels_ = 0;  // 0 while closed
  s64 nextAttempt_ = 0;                    // when to try again after a failure
  bool onServer_ = false;  // it has played through a sound server, not straight on the card
  // The devices of that moment. To try the same ones again would make their libraries complain
  // again.
  std::vector<u32> uselessDevices_;
  bool ownResampler_ = false;
  AudioResampler resampler_;
  std::vector<s16> samples_;
  std::vector<f32> floatSamples_, resampled_;
  Joint joint_;
  Standstill standstill_;
  bool draining_ = false;  // too much was queued: all goes until the queue has its usual length
  bool queueFullReported_ = false;
  s64 nextQueueReport_ = 0;
  ChangingReport openFailure_, pushFailure_, gainFailure_;
  FirstSounds firstSounds_;
};
