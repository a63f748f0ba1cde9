// What the video library keeps, and when it takes effect.
#include <gtest/gtest.h>

#include <vector>

#include "bridge/vi_state.h"
#include "drifmoor/vi/entries.h"
#include "interrupts/retrace_clock.h"
#include "tests/drifmoor/guest/program.h"
#include "tests/interrupts/console_registers.h"
#include "vi.h"

namespace {
// Sets video modes, callbacks and frame buffers through the game's numbered entries and checks
// when they show up in the game's own words and at the renderer. A setting passes through three
// steps: it is given, flushed, and taken over at the next retrace. VI_HLE_ForceRetrace makes that
// retrace happen on demand, so no test has to wait for the clock. The library's state lives on
// between tests, so they clear callbacks and compare counts with earlier ones.
GXRenderModeObj g_mode;  // as the renderer got it
}
// Stands in for the renderer's function of this name and keeps a copy of the mode it is handed.
void VIConfigure(const GXRenderModeObj* mode) { g_mode = *mode; }

namespace {

constexpr u32 kMode = 0x80600000;

// A call adds two numbers: 1 for the callback before the retrace or 2 for the one after it, then
// r3, the retrace count.
std::vector<u32> g_callbacks;  // which one, and its argument
const GuestFunction kPre(0x80404000, "pre_retrace", [](CpuContext* context) {
  g_callbacks.insert(g_callbacks.end(), {1, context->gpr[3]});
});
const GuestFunction kPost(0x80405000, "post_retrace", [](CpuContext* context) {
  g_callbacks.insert(g_callbacks.end(), {2, context->gpr[3]});
});

class DrifmoorVideo : public ConsoleRegisters {
 protected:
  // From the game's own words.
  static std::vector<u32> Size() {
    // In the order of the expected sizes: shown width, shown height, buffer width, buffer height.
    std::vector<u32> size;
    for (const u32 word : {0x80350864, 0x80350866, 0x80350872, 0x8035087C}) {
      size.push_back(Memory::Read16(word));
    }
    return size;
  }
  CpuContext registers_{};
  // Declared after registers_, so it is built after them and gone before them, and the current
  // context does not point to dead registers.
  const CpuContextScope scope_{&registers_};
};

TEST_F(DrifmoorVideo, SettingsHoldFromTheRetraceAfterAFlush) {
  // A shown size of 0 is replaced by the buffer's: 608 by 480. Without an external height the
  // buffer's becomes that of the embedded one, 456, while the shown height stays 0. The format is
  // the mode divided by 4, so 4 and 6 both give 1 and 20'000 microseconds, and 8 gives 2 and
  // 16'666.
  const struct {
    const char* what;
    u32 tvMode;
    u16 width, efbHeight, xfbHeight, viWidth, viHeight;
    std::vector<u32> size;
    s64 period;
  } cases[] = {
      {"all given", 0, 608, 456, 480, 670, 470, {670, 470, 608, 480}, 16'666},
      {"shown as it is", 0, 608, 456, 480, 0, 0, {608, 480, 608, 480}, 16'666},
      {"no external height", 0, 640, 456, 0, 0, 0, {640, 0, 640, 456}, 16'666},
      {"50 a second", 4, 640, 528, 574, 640, 574, {640, 574, 640, 574}, 20'000},
      {"50 a second, progressive", 6, 640, 528, 574, 640, 574, {640, 574, 640, 574}, 20'000},
      {"another format", 8, 640, 480, 480, 640, 480, {640, 480, 640, 480}, 16'666},
  };
  Call(func_801B94A4);
  for (const auto& row : cases) {
    SCOPED_TRACE(row.what);
    Memory::Write32(kMode, row.tvMode);
    Memory::Write16(kMode + 0x04, row.width);
    Memory::Write16(kMode + 0x06, row.efbHeight);
    Memory::Write16(kMode + 0x08, row.xfbHeight);
    Memory::Write16(kMode + 0x0E, row.viWidth);
    Memory::Write16(kMode + 0x10, row.viHeight);
    // The last of the seven filter bytes, which start at 0x32. It shows that the mode was passed
    // on to its end.
    Memory::Write8(kMode + 0x38, 21);
    // Lets anything still pending take effect before the old size is noted.
    VI_HLE_ForceRetrace(&registers_);
    const std::vector<u32> before = Size();
    Call(func_801B9F6C, {kMode});
    // Without a flush even a retrace must change nothing.
    VI_HLE_ForceRetrace(&registers_);
    EXPECT_EQ(Size(), before);
    Call(func_801BA9A4);
    EXPECT_EQ(Size(), before);
    VI_HLE_ForceRetrace(&registers_);
    EXPECT_EQ(Size(), row.size);
    EXPECT_EQ(g_vi.retracePeriodUs, row.period);
    EXPECT_EQ(Memory::Read32(0x80386BA8), row.tvMode >> 2);
    EXPECT_EQ(g_mode.viWidth, row.viWidth);
    EXPECT_EQ(g_mode.vfilter[6], 21);
  }

  testing::internal::CaptureStderr();
  g_mode = {};
  // This is 0x819FFFF0, behind the end of main memory. The mode is refused with a message, and
  // g_mode keeps the zeros it was just given.
  Call(func_801B9F6C, {0x817FFFF0 + 0x200000});
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[vi] VIConfigure: invalid GXRenderModeObj pointer 0x819ffff0\n");
  EXPECT_EQ(g_mode.fbWidth, 0);
}

TEST_F(DrifmoorVideo, CallbacksHearEachRetrace) {
  // Setting a callback returns the former one. Clearing both first makes the next two results 0,
  // whatever ran before.
  Call(func_801B90F4, {0});
  Call(func_801B9138, {0});
  EXPECT_EQ(Call(func_801B90F4, {0x80404000}), 0u);
  EXPECT_EQ(Call(func_801B9138, {0x80405000}), 0u);
  EXPECT_EQ(Memory::Read32(0x80386BB8), 0x80404000u);
  const u32 count = Call(func_801BABA4), field = Call(func_801BABAC);
  g_callbacks.clear();
  VI_HLE_ForceRetrace(&registers_);
  // The second callback is silent until the game's word at 0x80386F60 is set to 1.
  EXPECT_EQ(g_callbacks, (std::vector<u32>{1, count + 1}));
  Memory::Write32(0x80386F60, 1);
  VI_HLE_ForceRetrace(&registers_);
  EXPECT_EQ(g_callbacks, (std::vector<u32>{1, count + 1, 1, count + 2, 2, count + 2}));
  EXPECT_EQ(Memory::Read32(0x80386BE4), count + 2);
  // Without a context the callbacks cannot run, and the six numbers stay six. The retrace still
  // counts: three of them in all leave the field changed.
  VI_HLE_ForceRetrace(nullptr);
  EXPECT_EQ(g_callbacks.size(), 6u);
  EXPECT_EQ(Call(func_801BABAC), field ^ 1);
  EXPECT_EQ(Call(func_801B90F4, {0}), 0x80404000u);
  EXPECT_EQ(Call(func_801B9138, {0}), 0x80405000u);
}

TEST_F(DrifmoorVideo, TheNextFrameBufferMayComeFromTheGamesOwnWords) {
  Call(func_801BAAB8, {0});
  // Written past the library, as the game does it itself. The flush must pick it up like a buffer
  // given through func_801BAAB8.
  Memory::Write32(0x80350890, 0x80900000);
  Call(func_801BA9A4);
  EXPECT_EQ(Call(func_801BAB24), 0x80900000u);
  Call(func_801BAAB8, {0x80A00000});
  Call(func_801BA9A4);
  EXPECT_EQ(Call(func_801BAB24), 0x80A00000u);
  EXPECT_EQ(Memory::Read32(0x80386BA0), 0x80A00000u);
}

TEST_F(DrifmoorVideo, WaitingNeedsNoThreads) {
  const u32 count = Call(func_801BABA4);
  // No thread system has been started here, so the wait has to bring about the next retrace by
  // itself, and exactly one.
  Call(func_801B99EC);
  EXPECT_EQ(Call(func_801BABA4), count + 1);
  EXPECT_LT(Call(func_801BAC48), 480u);
}

}  // namespace
