// The mail protocol, with lists mixed on the worker and inline.
#include <SDL3/SDL.h>
#include <gtest/gtest.h>

#include "audio/ax_dsp_hle.h"
#include "tests/audio/mixer_memory.h"

namespace {

// The output buffer doubles as the place where the first of up to three outputs lands; the others
// follow 0x200 bytes apart.
constexpr u32 kList = 0x80001000;
constexpr u32 kOutput = 0x80003000;

// With the parameter true, lists are mixed on a worker thread, with false on the caller's. Both
// ways must give the same mails.
class Mails : public testing::TestWithParam<bool> {
 protected:
  void SetUp() override {
    // Override priority, so a driver named in the environment can't win over the silent one.
    SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "dummy", SDL_HINT_OVERRIDE);
    ClearMixerMemory();
    AxDspHle::InitKelvaneMicrocode(0x347112BA);
    AxDspHle::SetMixWorkerEnabled(GetParam());
    // Starting the microcode posts one mail. Taking it here leaves the queue empty for the tests.
    EXPECT_EQ(Replies(), (std::vector<u32>{0xDCD10000}));
  }
  void TearDown() override { AxDspHle::Stop(); }

  static std::vector<u32> Replies() {
    // The worker may still be posting: without this join the loop could end before the last reply.
    AxDspHle::JoinMixWorker();
    std::vector<u32> replies;
    while (AxDspHle::CheckMailFromDSP()) replies.push_back(AxDspHle::ReadMailFromDSP());
    return replies;
  }
  // Sets the buses up from a level, then writes so many outputs.
  static u32 WriteList(u32 outputs, u32 level) {
    u32 at = kList;
    const auto put = [&](std::initializer_list<u32> words) {
      for (const u32 word : words) Memory::Write16(at, static_cast<u16>(word)), at += 2;
    };
    // The start value of bus 0; the list's first command names this address as 0x8000, 0x2000.
    Memory::Write32(0x80002000, level);
    put({0, 0x8000, 0x2000});
    for (u32 i = 0; i < outputs; ++i) put({11, 0x8000, 0, 0, 0x8000, 0x3000 + i * 0x200});
    put({14});
    // The length in 16-bit words, as the first mail wants it: three outputs make 3 + 3 * 6 + 1 =
    // 22.
    return (at - kList) / 2;
  }
  static std::string Failure(std::initializer_list<u32> mails) {
    try {
      for (const u32 mail : mails) AxDspHle::SendMailToDSP(mail);
      return "";
    } catch (const std::runtime_error& error) {
      return error.what();
    }
  }
};

TEST_P(Mails, AnswersEachOutputThenTheList) {
  for (u32 level = 1; level <= 200; ++level) {
    // The first mail carries the length in its lower half, the second the address.
    AxDspHle::SendMailToDSP(0xBABE0000 | WriteList(level % 4, level));
    AxDspHle::SendMailToDSP(kList);
    // The output is read before Replies joins the worker, so a write still under way has to be
    // waited for here.
    AxDspHle::JoinMixWorkerIfWriting(kOutput & 0x1FFFFFFF, 4);
    if (level % 4 != 0) {
      ASSERT_EQ(Memory::Read16(kOutput + 2), level);
    }
    std::vector<u32> expected(level % 4, AxDspHle::kDspSync);
    expected.push_back(AxDspHle::kDspYield);
    ASSERT_EQ(Replies(), expected);
  }
  // With nothing left, a read gives the last mail again without its top bit.
  EXPECT_EQ(AxDspHle::ReadMailFromDSP(), AxDspHle::kDspYield & 0x7FFFFFFF);
}

TEST_P(Mails, TellsWhatItDoesNotUnderstand) {
  struct Case {
    std::initializer_list<u32> mails;
    const char* failure;
  };
  // A length of 0x200 words is taken, 0x201 is too long. Once a list is done a task mail is due,
  // so 0x12345678 fails with another text there than at the start.
  const Case kCases[] = {
      {{0xCDD10003}, ""},
      {{0xCDD10001}, "Kelvane AX microcode task switching is not implemented"},
      {{0xCDD10002}, "Kelvane AX return to ROM is not implemented"},
      {{0xCDD10004}, "Unsupported Kelvane AX task mail"},
      {{0x12345678}, "Unsupported Kelvane AX command-list mail"},
      {{0xBABE0000, kList}, "Invalid or unsupported Kelvane AX command list"},
      {{0xBABE0201, kList}, "Kelvane AX command list exceeds capacity"},
      {{0xBABE0200, kList, 0x12345678}, "Unsupported Kelvane AX task mail"},
  };
  for (const Case& c : kCases) {
    // Lets the row begin where a list mail is due, whatever the row before left behind.
    AxDspHle::Stop();
    WriteList(0, 1);
    EXPECT_EQ(Failure(c.mails), c.failure);
  }
  AxDspHle::Stop();
  EXPECT_EQ(AxDspHle::ReadMailFromDSP(), 0u);
  EXPECT_EQ(Failure({0xCDD10000}), "");
  EXPECT_EQ(Replies(), (std::vector<u32>{0xDCD10001}));
}

INSTANTIATE_TEST_SUITE_P(, Mails, testing::Bool(),
                         [](const auto& info) { return info.param ? "Worker" : "Inline"; });

}  // namespace
