// Plays the sample game's music faster than real time, and listens to it.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

#include "audio/ax_dsp_hle.h"
#include "embedded_image.h"
#include "guest_dispatch.h"
#include "guest_memory.h"
#include "interrupts/audio_dma.h"
#include "interrupts/register_window.h"
#include "os/guest_fiber_manager.h"
#include "sample/guest/instrument_table.h"
#include "sample/guest/result_block.h"
#include "sample/guest/sound_memory.h"

namespace {

// Starts the sample game once in guest memory, then lets the tests hear its song without a sound
// device. Rewind silences the guest's sound memory and starts the song over; Record then turns the
// sound DMA by hand and copies the finished frames out of guest memory. The tests compare such
// recordings sample by sample, or measure with Strength how much of a frequency they hold. The
// guest memory and the CPU context are shared by the whole suite, so a test that records has to
// call Rewind first.
struct Stereo {
  std::vector<s16> left, right;
};

void StartGame() {
  setenv("SDL_AUDIO_DRIVER", "dummy", 1);
  setenv("OXBARROW_SAMPLE_STAGE", "2", 1);
  InstallRegisterWindow();
  Memory::Init(Memory::Config::WiiDefaults());
  Memory::Write32(0x80000000, 0x5158374E);  // the disc's name, which the start-up leaves there
  InitializeDataSections();
  TranslatedFunctionRegistry::Finalize();
  Fiber::GuestFiberManager::Initialize();
  InitializePersistentCpuContext();
  // Register 1 is the stack pointer in the PowerPC calling convention, so guest code needs it
  // before the first call.
  GetPersistentCpuContext()->gpr[1] = 0x81700000;
  InvokeIndirectCpu(0x80006320, GetPersistentCpuContext());
  InvokeIndirectCpu(0x80012360, GetPersistentCpuContext());  // the stage with the sound, alone
}

// Writes whole zero words from first up to, but not including, end.
void Clear(u32 first, u32 end) {
  for (u32 address = first; address < end; address += 4) Memory::Write32(address, 0);
}

// To the song's first step, in a silent room.
void Rewind() {
  AxDspHle::JoinMixWorker();  // it may still write what is cleared here
  Clear(Sound::kNotes, Sound::kState);
  // The word at kNextList itself is kept: Record reads it to find the current output.
  Clear(Sound::kNextList + 4, Sound::kReverbSend);
  Clear(Sound::kReverbSend, Sound::kEchoReturn + 3 * Sound::kFrameBytes);
  Clear(Sound::kReverbLines, 0x80900000);
  // Both guest calls come after the clearing, or it would wipe what they set up.
  InvokeIndirectCpu(0x80012330, GetPersistentCpuContext());
  InvokeIndirectCpu(0x80012350, GetPersistentCpuContext());
}

// Gives frames * kFrameSamples samples for each side, one frame for every change of the guest's
// buffer counter.
Stereo Record(u32 frames) {
  Stereo sound;
  for (u32 i = 0; i < frames; ++i) {
    const u32 before = Memory::Read32(Result::kSoundBuffers);
    while (Memory::Read32(Result::kSoundBuffers) == before) {
      Audio_HLE_KelvaneDspDmaTick(GetPersistentCpuContext(), 250);
    }
    // The counter can move while the worker is still mixing, so the frame is read after the join.
    AxDspHle::JoinMixWorker();
    const u32 output = Sound::kOutputs + Memory::Read32(Sound::kNextList) * Sound::kOutputSpacing;
    for (u32 k = 0; k < Sound::kFrameSamples; ++k) {
      // Each four bytes hold the right sample, then the left: for k = 1 they lie at 4 and 6. The
      // cast brings back the sign, so 0xFFFF is -1.
      sound.right.push_back(static_cast<s16>(Memory::Read16(output + k * 4)));
      sound.left.push_back(static_cast<s16>(Memory::Read16(output + k * 4 + 2)));
    }
  }
  return sound;
}

// How strong a frequency is in a piece of sound.
f64 Strength(const std::vector<s16>& sound, size_t first, size_t count, f64 frequency) {
  f64 real = 0, imaginary = 0;
  for (size_t i = 0; i < count; ++i) {
    // A Hann window: zero at the edges and one in the middle, so that cutting the piece out does
    // not smear a tone over its neighbours.
    const f64 window = 0.5 - 0.5 * std::cos(2 * std::numbers::pi * i / count);
    const f64 angle = 2 * std::numbers::pi * frequency * i / 32000;
    real += window * sound[first + i] * std::cos(angle);
    imaginary += window * sound[first + i] * std::sin(angle);
  }
  // The hypotenuse makes the phase irrelevant. A pure tone of amplitude 8000 gives about 2000, as
  // the window and the product with the wave each halve it.
  return std::hypot(real, imaginary) / count;
}

class SampleMusic : public testing::Test {
 protected:
  static void SetUpTestSuite() { StartGame(); }
};

TEST_F(SampleMusic, FourthStagePasses) {
  EXPECT_EQ(Memory::Read32(Result::kChecksFailed), 0u)
      << "first: id " << std::hex << Memory::Read32(Result::kFirstFailed) << " value "
      << Memory::Read32(Result::kFirstFailedValue);
}

constexpr u32 kFramesInBar = 16 * 42;
// The twelfth root of two.
constexpr f64 kSemitone = 1.0594631;

TEST_F(SampleMusic, SoundsTheSameOnTheWorkerAndInline) {
  Rewind();
  AxDspHle::SetMixWorkerEnabled(true);
  const Stereo onWorker = Record(4 * kFramesInBar);
  Rewind();
  AxDspHle::SetMixWorkerEnabled(false);
  const Stereo inlined = Record(4 * kFramesInBar);
  // Switched back before the comparison, for the tests that follow.
  AxDspHle::SetMixWorkerEnabled(true);
  EXPECT_TRUE(onWorker.left == inlined.left && onWorker.right == inlined.right);
}

TEST_F(SampleMusic, PlaysItsNotesAtTheirPitch) {
  Rewind();
  const Stereo sound = Record(3 * kFramesInBar);
  struct Case {
    u32 bar;
    f64 frequency;
  };
  // The chords of the first three bars: A C E, B D E, B D G.
  constexpr Case kCases[] = {{0, 220.00}, {0, 261.63}, {0, 329.63}, {1, 246.94}, {1, 293.66},
                             {1, 329.63}, {2, 246.94}, {2, 293.66}, {2, 392.00}};
  for (const Case& c : kCases) {
    // Bar 1 is measured from frame 672 + 150 = 822, for one second at 32000 samples a second.
    const size_t first = (c.bar * kFramesInBar + 150) * Sound::kFrameSamples;
    const auto strength = [&](f64 frequency) {
      return Strength(sound.left, first, 32000, frequency);
    };
    const f64 note = strength(c.frequency);
    // Half a semitone to either side the sound must be weak: for 220 Hz that is near 226.4 and
    // 213.7 Hz.
    EXPECT_GT(note, 5 * strength(c.frequency * std::sqrt(kSemitone)))
        << c.bar << " " << c.frequency;
    EXPECT_GT(note, 5 * strength(c.frequency / std::sqrt(kSemitone)))
        << c.bar << " " << c.frequency;
  }
}

TEST_F(SampleMusic, HasNoGapsClicksOrDistortion) {
  Rewind();
  const Stereo sound = Record(32 * kFramesInBar);
  const std::vector<s16>& left = sound.left;
  constexpr size_t kFirstDrum = 8 * kFramesInBar * Sound::kFrameSamples;
  constexpr size_t kTenth = 3200;
  int loudest = 0, sharpestBend = 0;
  // The bend needs two earlier samples, so the loop starts at the third.
  for (size_t i = 2; i < left.size(); ++i) {
    loudest = std::max({loudest, std::abs(int{left[i]}), std::abs(int{sound.right[i]})});
    // A click bends the curve far more than any tone does; only drums come near.
    if (i < kFirstDrum)
      sharpestBend = std::max(sharpestBend, std::abs(left[i] - 2 * left[i - 1] + left[i - 2]));
  }
  // A sample at either end of the 16-bit range would mean clipping.
  EXPECT_LT(loudest, 32767);
  EXPECT_GT(loudest, 12000);
  EXPECT_LT(sharpestBend, 900);
  for (size_t i = kTenth; i + kTenth <= left.size(); i += kTenth) {
    f64 energy = 0;
    for (size_t k = 0; k < kTenth; ++k) energy += f64{1} * left[i + k] * left[i + k];
    // The root mean square of each tenth of a second, without the first one and an incomplete last
    // one.
    ASSERT_GT(std::sqrt(energy / kTenth), 150) << i / 32000.0 << " s";
  }
}

}  // namespace
