// The sound libraries: buffers in time, the mailbox, and the list of programs.
#include <SDL3/SDL.h>
#include <gtest/gtest.h>

#include <bit>
#include <vector>

#include "audio/audio_backend.h"
#include "audio/music_attenuation.h"
#include "config/user_config.h"
#include "drifmoor/audio/entries.h"
#include "interrupts/audio_dma.h"
#include "interrupts/register_window.h"
#include "tests/audio/mixer_memory.h"
#include "tests/drifmoor/guest/program.h"

namespace {

// Calls the game's sound functions directly and checks what they leave in guest memory, in the
// mailbox and in two counters. The fixture starts the libraries on a dummy audio driver, and Pass
// then moves time on by a given number of microseconds, which is what finishes buffers and reports
// lists. WriteList stores a small command list, whose address the tests send by mail and whose
// sample they look for at kFrame. The last two tests read the words of the task list and the
// volumes of the players.
constexpr u32 kBuffer = 0x80600000, kList = 0x80610000, kBuses = 0x80620000, kFrame = 0x80630000,
              kTasks = 0x80640000;

u32 g_buffersDone, g_listsDone;
// These stand at guest addresses and capture nothing, so they count in globals, which SetUp sets
// back for each test.
const GuestFunction kBufferDone(0x80406000, "buffer_done", [](CpuContext*) { ++g_buffersDone; });
const GuestFunction kListDone(0x80126954, "list_done", [](CpuContext*) { ++g_listsDone; });

class DrifmoorSound : public testing::Test {
 protected:
  void SetUp() override {
    // The override priority wins over an audio driver named in the environment.
    SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "dummy", SDL_HINT_OVERRIDE);
    InstallRegisterWindow();
    ClearMixerMemory();
    registers_.gpr[13] = 0x806801C0;
    g_buffersDone = g_listsDone = 0;
    func_801A1358();
    func_801240B0(0x80500000);
    AudioBackend::Instance().Shutdown();  // without a stream, time keeps its rate
  }
  void TearDown() override { func_801A1520(); }
  void Pass(u32 micros) {
    AudioBackend::Instance().Shutdown();  // what was played has opened it again
    Audio_HLE_KelvaneDspDmaTick(&registers_, micros);
  }

  CpuContext registers_{};
  const CpuContextScope scope_{&registers_};
};

TEST_F(DrifmoorSound, BuffersPlayInTime) {
  EXPECT_EQ(AICheckInit_80124094(), 1u);
  EXPECT_EQ(AIGetDSPSampleRate_8012409c(), 0u);
  // Setting a callback returns the one before it: none at first, then the same address.
  EXPECT_EQ(func_80123F88(0x80406000), 0u);
  EXPECT_EQ(func_80123F88(0x80406000), 0x80406000u);
  // The low five bits of address and length are dropped, and so are the high bits that don't fit:
  // 0x8060001F reads back as 0x600000 and 0x7FF0029F as 0x280. That is 640 bytes, or 160 frames of
  // four bytes.
  func_80123FCC(kBuffer + 0x1F, 0x7FF0029F);
  EXPECT_EQ(func_8012406C(), 0x600000u);
  EXPECT_EQ(func_80124084(), 0x280u);  // 160 frames: 5 ms

  Pass(100'000);
  EXPECT_EQ(g_buffersDone, 0u);  // not started
  func_80124048();
  AudioBackend::Instance().Shutdown();
  // One microsecond short of the 5 ms: less than a frame is left, but the callback has not run
  // yet.
  Pass(4'999);
  EXPECT_EQ(g_buffersDone, 0u);
  EXPECT_LT(func_8012405C(), 4u);
  Pass(1);
  EXPECT_EQ(g_buffersDone, 1u);
  EXPECT_EQ(func_8012405C(), 0x280u);
  // Two and a half buffers: two more are done, and half of 0x280 bytes is left.
  Pass(12'500);
  EXPECT_EQ(g_buffersDone, 3u);
  EXPECT_EQ(func_8012405C(), 0x140u);
  // With the 2.5 ms already played this makes 30 ms, or six buffers. Four are reported now, 3 + 4
  // = 7, and the other two by the next pass, even though it adds no time.
  Pass(27'500);  // four at most in one go
  EXPECT_EQ(g_buffersDone, 7u);
  Pass(0);
  EXPECT_EQ(g_buffersDone, 9u);

  // The library starts a second time: what the game had set stays.
  func_801240B0(0x80500000);
  EXPECT_EQ(func_80123F88(0x80406000), 0x80406000u);
  // This address is outside guest memory. Two passes give one message, since the first failure
  // switches the DMA off, and the count stays at 9.
  func_80123FCC(0x70000000, 0x280);
  testing::internal::CaptureStderr();
  Pass(5'000);
  Pass(5'000);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[audio] Audio: failed to read DMA buffer; disabling audio DMA\n");
  EXPECT_EQ(g_buffersDone, 9u);
}

// An output command of one bus with the value 1000.
u32 WriteList(bool withVolume) {
  Memory::Write32(kBuses, 1000);
  // Addresses are split into 16-bit halves, the high one first. The list has ten words with the
  // volume and nine without, and the closing 14 ends it.
  std::vector<u16> words = {0, kBuses >> 16, kBuses & 0xFFFF, 11};
  if (withVolume) words.push_back(0x8000);
  for (const u32 word : {0u, 0u, kFrame >> 16, kFrame & 0xFFFF, 14u}) {
    words.push_back(static_cast<u16>(word));
  }
  for (u32 i = 0; i < words.size(); ++i) Memory::Write16(kList + i * 2, words[i]);
  return static_cast<u32>(words.size());
}

TEST_F(DrifmoorSound, MailsAreAnsweredLeniently) {
  const u32 length = WriteList(true);
  EXPECT_EQ(DSPReadMailFromDSP_8015d41c(), 0xDCD10000u);
  // The rows share one mailbox and run in order. A mail 0xBABE with the length in its low half
  // announces a list, and the next mail is its address. The length -1 cuts off the closing 14, so
  // the answer 0xDCD10004 is missing. A length of 0xFFFF does no harm, because the list ends at
  // its 14. Unknown mails get no answer and don't disturb the next one.
  const struct {
    const char* what;
    std::vector<u32> sent;
    std::vector<u32> answers;
  } cases[] = {
      {"resume", {0xCDD10000}, {0xDCD10001}},
      {"switch tasks", {0xCDD10001}, {}},
      {"back to the start", {0xCDD10002}, {0xDCD10003}},
      {"continue", {0xCDD10003}, {}},
      {"unknown task mail", {0xCDD10004}, {}},
      {"unknown", {0x12345678}, {}},
      {"a list", {0xBABE0000 | length, kList}, {0xDCD10004, 0xDCD10002}},
      {"a list without end", {0xBABE0000 | (length - 1), kList}, {0xDCD10002}},
      {"an endless list", {0xBABEFFFF, kList}, {0xDCD10004, 0xDCD10002}},
      {"unknown behind a list", {0x12345678, 0xCDD10000}, {0xDCD10001}},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.what);
    for (const u32 mail : row.sent) func_8015D430(mail);
    EXPECT_EQ(func_8015D3FC(), 0u);
    // Reads until the mailbox is empty, so that no answer is counted for the next row.
    std::vector<u32> answers;
    while (DSPCheckMailFromDSP_8015d40c() != 0) answers.push_back(DSPReadMailFromDSP_8015d41c());
    EXPECT_EQ(answers, row.answers);
  }
  // An empty mailbox gives the last mail again without its top bit: 0xDCD10001 becomes 0x5CD10001.
  EXPECT_EQ(DSPReadMailFromDSP_8015d41c(), 0x5CD10001u);
  EXPECT_EQ(Memory::Read16(kFrame + 2), 1000);
}

TEST_F(DrifmoorSound, EachListIsMixedInItsOwnNumbering) {
  for (const bool withVolume : {true, false}) {
    const u32 length = WriteList(withVolume);
    // Cleared so that the second list can't pass with the sample of the first.
    Memory::Write32(kFrame, 0);
    func_8015D430(0xBABE0000 | length);
    func_8015D430(kList);
    EXPECT_EQ(Memory::Read16(kFrame + 2), 1000) << withVolume;
  }
}

TEST_F(DrifmoorSound, ListsTellTheirTask) {
  Call(func_801269BC);
  func_80123F88(0x80406000);
  func_80123FCC(kBuffer, 0x280);
  func_80124048();
  AudioBackend::Instance().Shutdown();
  const u32 length = WriteList(true);
  for (int i = 0; i < 2; ++i) {
    func_8015D430(0xBABE0000 | length);
    func_8015D430(kList);
  }
  // Sending a list doesn't report it yet. The callback runs as time passes, here twice in one pass
  // of 5 ms.
  EXPECT_EQ(g_listsDone, 0u);
  Pass(5'000);
  EXPECT_EQ(g_listsDone, 2u);
}

TEST_F(DrifmoorSound, TasksFormAList) {
  // A null task is refused with 0 and leaves the list empty.
  EXPECT_EQ(DSPAddTask_8015d50c(0), 0u);
  EXPECT_EQ(DSPAssertTask_8015d57c(0), 0u);
  EXPECT_EQ(Memory::Read32(0x80386620), 0u);
  const u32 first = kTasks, second = kTasks + 0x100;
  EXPECT_EQ(DSPAddTask_8015d50c(first), first);
  EXPECT_EQ(DSPAddTask_8015d50c(second), second);
  const struct {
    const char* what;
    u32 word, value;
  } expected[] = {
      {"first", 0x80386620, first},
      {"last", 0x8038661C, second},
      {"running", 0x80386624, first},
      {"asserted", 0x80386614, first},
      {"first runs", first, 1},
      {"second waits", second, 0},
      {"second is linked", second + 8, 1},
      {"forwards", first + 0x38, second},
      {"backwards", second + 0x3C, first},
      {"initialised", 0x80386608, 1},
  };
  for (const auto& row : expected) EXPECT_EQ(Memory::Read32(row.word), row.value) << row.what;
  // Makes the second task the running one, which also changes its state from 0 to 1.
  func_8015DC60(second);
  EXPECT_EQ(Memory::Read32(0x80386624), second);
  EXPECT_EQ(Memory::Read32(second), 1u);
}

TEST_F(DrifmoorSound, PlayersFollowTheUsersVolumes) {
  EXPECT_NE(RuntimeConfigFile::Get().music_volume.Effect(), TakesEffect::Never)
      << "the settings say so";
  constexpr u32 kPlayers = 0x80650000;
  MusicAttenuation::SetMusicVolume(0.5f);
  MusicAttenuation::SetSoundEffectsVolume(0.25f);
  MusicAttenuation::SetUiVolume(0.75f);
  MusicAttenuation::SetVoicesVolume(0);
  const auto volume = [](u32 player, f32 wanted) {
    func_800A35E0(player, wanted);
    return std::bit_cast<f32>(Memory::Read32(player + 0x2C));
  };
  EXPECT_EQ(volume(kPlayers, 1), 1);  // no sound system yet
  // The players are found through three pointers, and they lie 92 bytes apart.
  Memory::Write32(0x809C2898, 0x80651000);
  Memory::Write32(0x80651000 + 0x5BC, 0x80652000);
  Memory::Write32(0x80652000 + 0x34, kPlayers);
  // By place in the list: 0 is music, 1 and 7 are the interface, 2 to 6 are effects, 8 to 10 are
  // voices, and 11 follows no setting. The wanted volume 3 is cut to 1 before it is multiplied, or
  // music would not come out as 0.5.
  const f32 expected[] = {0.5f, 0.75f, 0.25f, 0.25f, 0.25f, 0.25f, 0.25f, 0.75f, 0, 0, 0, 1};
  for (u32 i = 0; i < std::size(expected); ++i) {
    EXPECT_EQ(volume(kPlayers + i * 92, 3), expected[i]) << i;
  }
  EXPECT_EQ(volume(kPlayers + 4, 0.5f), 0.5f);  // no player of the list
}

}  // namespace
