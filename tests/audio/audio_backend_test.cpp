/*
 * Runs the real audio backend on SDL's dummy and disk drivers, which need no sound card, and
 * judges it by its queue length, its log lines and the recorded sound. The backend is a single
 * instance shared by all tests, so the fixture shuts it down before and after each one, and the
 * driver hints have to be set before Init opens a device. Init and Shutdown can return false while
 * a driver is still busy; the helpers repeat them until they succeed. Several tests depend on real
 * time and sleep for it.
 */
#include "audio/audio_backend.h"

#include <SDL3/SDL.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <vector>

#include "platform/atomic_file.h"
#include "tests/support/temporary_folder.h"

namespace {

size_t CountOf(const std::string& text, const std::string& part) {
  size_t count = 0;
  for (size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1)) ++count;
  return count;
}

class Backend : public testing::Test {
 protected:
  // The device of an earlier test has to be gone first, or Init would keep it and ignore the new
  // driver. Override priority makes the hint win over an environment variable of the same name.
  void SetUp() override {
    Close();
    SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "dummy", SDL_HINT_OVERRIDE);
    unsetenv("OXBARROW_AUDIO_SDL_RESAMPLER");
  }
  void TearDown() override { Close(); }

  // A device that takes long has time.
  static void Close() {
    while (!AudioBackend::Instance().Shutdown()) SDL_Delay(10);
  }
  static void WaitUntilOpen() {
    while (!AudioBackend::Instance().Init(32000, 2)) SDL_Delay(10);
  }
};

TEST_F(Backend, ChoosesItsFormat) {
  struct Case {
    const char* sdlResampler;
    u32 channels;
    const char* expected;
  };
  // The value "0" counts as not set, and mono goes through SDL's resampler even without the
  // variable.
  constexpr Case kCases[] = {{nullptr, 2, "host_resampler=polyphase-kaiser-128"},
                             {"0", 2, "host_resampler=polyphase-kaiser-128"},
                             {"1", 2, "stream_rate=32000 stream_format=32784 host_resampler=sdl"},
                             {nullptr, 1, "host_resampler=sdl"}};
  for (const Case& c : kCases) {
    // Only an Init that opens a device logs the format, hence the shutdown before each case.
    AudioBackend::Instance().Shutdown();
    if (c.sdlResampler) setenv("OXBARROW_AUDIO_SDL_RESAMPLER", c.sdlResampler, 1);
    testing::internal::CaptureStderr();
    EXPECT_TRUE(AudioBackend::Instance().Init(32000, c.channels));
    EXPECT_EQ(CountOf(testing::internal::GetCapturedStderr(), c.expected), 1u) << c.expected;
    unsetenv("OXBARROW_AUDIO_SDL_RESAMPLER");
  }
}

TEST_F(Backend, BoundsTheQueue) {
  AudioBackend& backend = AudioBackend::Instance();
  std::array<u8, 3200> block{};  // 25 ms
  EXPECT_EQ(backend.QueuedSeconds(), -1);
  EXPECT_FALSE(backend.PushWiiAiSamplesBE16(block.data(), block.size()));
  ASSERT_TRUE(backend.Init(32000, 2));
  // Neither a null pointer nor a single byte, which is less than one 4-byte frame, is accepted.
  EXPECT_FALSE(backend.PushWiiAiSamplesBE16(nullptr, 4));
  EXPECT_FALSE(backend.PushWiiAiSamplesBE16(block.data(), 1));
  testing::internal::CaptureStderr();
  // These are 2.5 seconds of sound in far less time. Each push still reports success, although the
  // queue stays within 0.12 seconds and the log mentions the overflow once.
  for (int i = 0; i < 100; ++i)
    EXPECT_TRUE(backend.PushWiiAiSamplesBE16(block.data(), block.size()));
  EXPECT_EQ(CountOf(testing::internal::GetCapturedStderr(), "output queue full"), 1u);
  EXPECT_LE(backend.QueuedSeconds(), 0.12);
  EXPECT_GE(backend.QueuedSeconds(), 0.05);
}

// The game stops for a while, and later sends far too much at once. What is heard has gaps, yet no
// edges.
TEST_F(Backend, NeverClicks) {
  const TemporaryFolder folder;
  const std::string file = folder / "sound.raw";
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "disk", SDL_HINT_OVERRIDE);
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DISK_OUTPUT_FILE, file.c_str(), SDL_HINT_OVERRIDE);
  AudioBackend& backend = AudioBackend::Instance();
  ASSERT_TRUE(backend.Init(32000, 2));
  u32 phase = 0;
  const auto play = [&](u32 milliseconds) {
    // A block has 8 frames, a quarter of a millisecond at 32 kHz, so four make one millisecond.
    for (u32 block = 0; block < milliseconds * 4; ++block) {
      std::array<u8, 32> bytes;
      // The phase runs on across blocks and calls: the input itself never jumps, and an edge in
      // the recording comes from the backend.
      for (u32 i = 0; i < 8; ++i, ++phase) {
        const auto value = static_cast<s16>(16000 * std::sin(phase * 0.05));
        for (u32 side = 0; side < 2; ++side) {
          bytes[i * 4 + side * 2] = static_cast<u8>(value >> 8);
          bytes[i * 4 + side * 2 + 1] = static_cast<u8>(value);
        }
      }
      backend.PushWiiAiSamplesBE16(bytes.data(), bytes.size());
    }
  };
  for (const u32 pause : {5, 20, 20, 300, 20, 20}) {
    SDL_Delay(pause);
    // After 300 ms of silence only 60 ms arrive, so the queue runs dry and does not catch up.
    play(std::min(pause, 60u));
  }
  // Now 150 ms come at once, more than the queue may hold.
  play(150);
  EXPECT_LE(backend.QueuedSeconds(), 0.12);
  for (int i = 0; i < 20; ++i) {
    SDL_Delay(10);
    play(10);
  }
  EXPECT_LT(backend.QueuedSeconds(), 0.1);  // back to the usual length in one step
  // Lets the device play what is queued before the shutdown ends the recording.
  SDL_Delay(150);
  backend.Shutdown();

  std::string sound;
  // The result is an error, so false means that the file was read.
  ASSERT_FALSE(platform::ReadWholeFile(file, sound));
  std::vector<f32> samples(sound.size() / sizeof(f32));
  std::memcpy(samples.data(), sound.data(), samples.size() * sizeof(f32));
  f32 highest = 0, steepest = 0;
  for (size_t i = 2; i < samples.size(); ++i) {
    highest = std::max(highest, samples[i]);
    // Left and right alternate, so the previous sample of the same side is two back. At 44100 Hz
    // the tone moves by at most 0.488 * 0.05 * 32000 / 44100, about 0.018, per frame.
    steepest = std::max(steepest, std::abs(samples[i] - samples[i - 2]));
  }
  EXPECT_GT(highest, 0.45f);
  EXPECT_LT(steepest, 0.03f);  // the tone itself: 0.018
}

// A sound server that restarts takes the device away, or only takes nothing any more. Two losses
// shortly after each other are one.
TEST_F(Backend, FindsTheDeviceAnew) {
  struct Case {
    const char* name;
    const char* timescale;  // a device that plays so many times slower
    std::function<void()> lose;
  };
  AudioBackend& backend = AudioBackend::Instance();
  std::array<u8, 32> block{};
  const Case cases[] = {
      {"removed twice", "1",
       [&] {
         SDL_Event event{};
         event.type = SDL_EVENT_AUDIO_DEVICE_REMOVED;
         // The second removal follows the first after 500 ms and must not cause another reopening;
         // the long pause then leaves time for the one that is due.
         for (const u32 pause : {500, 2100}) {
           SDL_PushEvent(&event);
           EXPECT_TRUE(backend.Init(32000, 2));
           SDL_Delay(pause);
         }
       }},
      {"stands still", "100",
       [&] {
         // At a hundredth of the normal speed the device takes next to nothing in these 2.1
         // seconds, though sound keeps coming.
         for (const u64 start = SDL_GetTicks(); SDL_GetTicks() < start + 2100; SDL_Delay(10))
           backend.PushWiiAiSamplesBE16(block.data(), block.size());
       }},
  };
  for (const Case& c : cases) {
    Close();
    SDL_SetHint(SDL_HINT_AUDIO_DUMMY_TIMESCALE, c.timescale);
    testing::internal::CaptureStderr();
    // Calling Init again with an open device succeeds without opening another.
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(backend.Init(32000, 2));
    c.lose();
    WaitUntilOpen();
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(backend.Init(32000, 2));
    const std::string log = testing::internal::GetCapturedStderr();
    // One line is from the first opening and one from the recovery; a third would mean that a loss
    // was handled twice.
    EXPECT_EQ(CountOf(log, "playback stream open"), 2u) << c.name << '\n' << log;
  }
  SDL_ResetHint(SDL_HINT_AUDIO_DUMMY_TIMESCALE);
}

// The driver opens a pipe that nobody reads yet.
TEST_F(Backend, GoesOnWithoutADriverThatHangs) {
  const TemporaryFolder folder;
  const std::string pipeName = folder / "pipe";
  ASSERT_EQ(mkfifo(pipeName.c_str(), 0600), 0);
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "disk", SDL_HINT_OVERRIDE);
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DISK_OUTPUT_FILE, pipeName.c_str(), SDL_HINT_OVERRIDE);
  AudioBackend& backend = AudioBackend::Instance();
  // Opening a pipe for writing blocks until somebody reads it. Init has to return all the same,
  // and so do the calls below, while the opening is still under way.
  EXPECT_FALSE(backend.Init(32000, 2));
  EXPECT_FALSE(backend.Init(32000, 2));
  EXPECT_EQ(backend.QueuedSeconds(), -1);
  backend.SetMuted(true);
  backend.SetMuted(false);
  EXPECT_FALSE(backend.Shutdown());

  // With O_NONBLOCK this open returns at once, and it releases the driver that waits for a reader.
  const int reader = open(pipeName.c_str(), O_RDONLY | O_NONBLOCK);
  ASSERT_GE(reader, 0);
  WaitUntilOpen();
  EXPECT_GT(backend.QueuedSeconds(), 0);
  // The backend lets go of the pipe before its reader does, as writing to a pipe without a reader
  // raises SIGPIPE.
  Close();
  close(reader);
}

// A minimised game stands still, and its sound goes on from a dry queue.
TEST_F(Backend, HasItsReserveAfterAPause) {
  AudioBackend& backend = AudioBackend::Instance();
  const std::array<u8, 32> block{};
  testing::internal::CaptureStderr();
  ASSERT_TRUE(backend.Init(32000, 2));
  const f64 reserve = backend.QueuedSeconds();
  backend.PushWiiAiSamplesBE16(block.data(), block.size());
  // Longer than the 2.1 seconds that count as a standstill above, so a wrong verdict would show as
  // a second opening.
  SDL_Delay(2200);
  EXPECT_EQ(backend.QueuedSeconds(), 0);
  backend.Resume();
  // Half the reserve leaves room for what the device takes between the two calls.
  EXPECT_GT(backend.QueuedSeconds(), reserve / 2);
  // The pause is no standstill of the device.
  backend.PushWiiAiSamplesBE16(block.data(), block.size());
  EXPECT_TRUE(backend.Init(32000, 2));
  EXPECT_EQ(CountOf(testing::internal::GetCapturedStderr(), "playback stream open"), 1u);
}

// The game asks 4,000 times a second.
TEST_F(Backend, SaysOnceThatThereIsNoDevice) {
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "nothing", SDL_HINT_OVERRIDE);
  testing::internal::CaptureStderr();
  const u64 start = SDL_GetTicks();
  while (SDL_GetTicks() < start + 1200) ASSERT_FALSE(AudioBackend::Instance().Init(32000, 2));
  EXPECT_EQ(CountOf(testing::internal::GetCapturedStderr(), "failed"), 1u);
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "dummy", SDL_HINT_OVERRIDE);
  // After a second with a driver that exists, a single call has to succeed.
  SDL_Delay(1000);
  EXPECT_TRUE(AudioBackend::Instance().Init(32000, 2));  // somebody has plugged one in
}

}  // namespace
