// The tracers in translated functions: what they write, when they fall silent, what they refuse.
#include <gtest/gtest.h>

#include <stdexcept>

#include "guest_memory.h"
#include "tests/support/temporary_folder.h"
#include "trace_hooks.h"

namespace {

constexpr u32 kRecord = 0x80100000;
constexpr u32 kNowhere = 0x98000000;

// Switches the tracers on before a test calls one, and gives the test fresh guest memory with a
// context whose first argument points at kRecord.
class Tracers : public testing::Test {
 protected:
  Tracers() {
    for (const char* name : {"MOVIE_CONTROL", "VIDEO", "RESOURCE", "NAND", "MII"}) {
      setenv((std::string("OXBARROW_TRACE_KELVANE_") + name).c_str(), "0", 1);  // any value will do
    }
    Memory::Init(Memory::Config::WiiDefaults());
    context_.gpr[3] = kRecord;
    context_.gpr[13] = 0x801801C0;
  }

  // Returns what the action wrote to stderr. The action must not throw, since the capture is ended
  // only after it returns.
  template <typename Action>
  static std::string Log(Action action) {
    testing::internal::CaptureStderr();
    action();
    return testing::internal::GetCapturedStderr();
  }
  // Counts overlapping matches too, as the search goes on one character after the last hit: "aa"
  // occurs twice in "aaa".
  static size_t Count(const std::string& text, const std::string& part) {
    size_t count = 0;
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++count;
    return count;
  }

  CpuContext context_{};
};

// Limits are kept apart by address, and for video calls by phase as well. After 300 calls for one
// movie address have used up its 256 lines, another address still gets its line; likewise 64
// returns leave room for an enter.
TEST_F(Tracers, FallSilentEachForItself) {
  const std::string log = Log([&] {
    for (int i = 0; i < 300; ++i) KelvaneTraceMovieControl(&context_, 0x80259978);
    KelvaneTraceMovieControl(&context_, 0x802598B0);
    for (int i = 0; i < 100; ++i) KelvaneTraceVideo(&context_, 0x804EE4A8, true);
    KelvaneTraceVideo(&context_, 0x804EE4A8, false);
    KelvaneTraceResourceStream(0, kNowhere, 0, 0, 0, 0);  // writes nothing, and still counts
    for (int i = 0; i < 400; ++i) KelvaneTraceResourceStream(0, kRecord, 0, 0, 0, 0);
    for (int i = 0; i < 100; ++i) KelvaneTraceNandUsage(0, kRecord, 0, 64);
    for (int i = 0; i < 300; ++i) KelvaneTraceMiiLookup(7, 0);
  });
  EXPECT_EQ(Count(log, "[kelvane-movie-control] function=0x80259978 "), 256u);
  EXPECT_EQ(Count(log, "[kelvane-movie-control] function=0x802598b0 "), 1u);
  EXPECT_EQ(Count(log, "[kelvane-video-call] address=0x804ee4a8 phase=return"), 64u);
  EXPECT_EQ(Count(log, "[kelvane-video-call] address=0x804ee4a8 phase=enter"), 1u);
  // The limit is 384. The call with the unreadable record used one of them without a line, which
  // leaves 383 for the 400 calls after it.
  EXPECT_EQ(Count(log, "[kelvane-resource-stream]"), 383u);
  EXPECT_EQ(Count(log, "[kelvane-nand-sdk]"), 48u);
  EXPECT_EQ(
      Count(log, "[nand] [kelvane-mii-lookup] index=7 result=0x0 id0=0x0 id1=0x0 name0=0x0\n"),
      256u);
}

// Three calls yield a single line: the first comes at frame 4, which was not asked for, and the
// two at frame 5 share one.
TEST_F(Tracers, ShowOneFrameOfTheDecoder) {
  setenv("OXBARROW_TRACE_KELVANE_VIDEO_FRAMES", "5", 1);
  Memory::Write32(kRecord + 0x44, 4);
  // The bits of the float 1.5, which the log shows as the time.
  Memory::Write32(kRecord + 0x120, 0x3FC00000);
  // Two pointers in a row: the word at 0xB0 leads to the object at 0x80100200, whose first word
  // leads to the table at 0x80100220. The ready method lies 0x14 into that table.
  Memory::Write32(kRecord + 0xB0, kRecord + 0x200);
  Memory::Write32(kRecord + 0x200, kRecord + 0x220);
  Memory::Write32(kRecord + 0x234, 0x80001234);
  const std::string log = Log([&] {
    KelvaneTraceVideo(&context_, 0x803540A8, false);
    Memory::Write32(kRecord + 0x44, 5);
    KelvaneTraceVideo(&context_, 0x803540A8, false);
    KelvaneTraceVideo(&context_, 0x803540A8, true);
  });
  EXPECT_EQ(Count(log, "[kelvane-video-call]"), 1u);
  EXPECT_NE(log.find("[runtime] [kelvane-video-object] address=0x80100000 frames=5 components=0 "
                     "read=0 loaded=0 decode_frame=0 decode_index=0 requested=0 buffered=0 state=0 "
                     "time=1.5 interval=0 dt=0 io=0x80100200\n"
                     "[runtime] [kelvane-video-io] address=0x80100200 vtable=0x80100220 "
                     "ready_method=0x80001234\n"),
            std::string::npos)
      << log;
  unsetenv("OXBARROW_TRACE_KELVANE_VIDEO_FRAMES");
}

// A picture of one brightness component; `size` is what the word before it says.
void PutPicture(u32 size, u8 height, const std::string& begin = "\xFF\xD8") {
  // The explicit lengths 13 and 10 keep the zero bytes inside the literals. Before the frame
  // header come a segment of length 4, to be skipped, and an extra 0xFF, which JPEG allows as fill
  // before a marker. The height goes into the low byte of its field; the width is 0x0020, or 32.
  std::string bytes = begin + std::string("\xFF\xE0\0\x04zz\xFF\xFF\xC0\0\x0B\x08\0", 13);
  bytes += static_cast<char>(height);
  bytes += std::string("\0\x20\x01\x01\x11\0\xFF\xDA\0\0", 10);
  Memory::Write32(kRecord - 4, size);
  for (size_t i = 0; i < bytes.size(); ++i) {
    Memory::Write8(kRecord + static_cast<u32>(i), static_cast<u8>(bytes[i]));
  }
}

TEST_F(Tracers, CaptureOnePicture) {
  const TemporaryFolder folder;
  const std::string prefix = folder / "picture";
  setenv("OXBARROW_DUMP_KELVANE_VIDEO_FRAME", prefix.c_str(), 1);
  for (u32 i = 0; i < 3; ++i) context_.gpr[4 + i] = kRecord + 0x1000 * (i + 1);
  int call = 0;
  // The capture takes the arguments when it is built and the result in Finish, so gpr[3] changes
  // in between, as in a real call. The number counts up before anything can throw, because refused
  // calls count as well; 0 matches no call.
  const auto decode = [&](bool chosen, u32 result) {
    setenv("OXBARROW_DUMP_KELVANE_VIDEO_CALL", std::to_string(chosen ? call + 1 : 0).c_str(), 1);
    ++call;
    context_.gpr[3] = kRecord;
    const KelvaneVideoFrameCapture capture(&context_);
    context_.gpr[3] = result;
    capture.Finish(&context_);
  };
  const auto refusal = [&](u32 result = 0) -> std::string {
    try {
      decode(true, result);
    } catch (const std::runtime_error& error) {
      return error.what();
    }
    return "";
  };

  // Sizes are refused at both ends: 3 bytes are too few, and 0x200001 is one more than 2 MiB.
  PutPicture(3, 16);
  EXPECT_EQ(refusal(), "Unexpected THP component size in reference capture");
  PutPicture(0x200001, 16);
  EXPECT_EQ(refusal(), "Unexpected THP component size in reference capture");
  PutPicture(25, 16, "\xFF\xD9");
  EXPECT_EQ(refusal(), "THP reference capture has no JPEG SOI");
  // The x stands where the 0xFF of the next marker is due.
  PutPicture(25, 16, "\xFF\xD8x");
  EXPECT_EQ(refusal(), "Malformed JPEG marker in private capture");
  PutPicture(25, 17);
  EXPECT_EQ(refusal(), "Unreviewed reference-capture JPEG dimensions");
  // Twelve bytes stop inside the length field of the frame header.
  PutPicture(12, 16);  // ends before it tells its size
  EXPECT_EQ(refusal(), "Unreviewed reference-capture JPEG dimensions");
  PutPicture(25, 16);
  EXPECT_EQ(refusal(1), "Original decoder failed for private reference capture");
  // A failed decode matters only for the chosen call; otherwise nothing is thrown. The folder is
  // still empty, so no refusal has left a file behind.
  decode(false, 1);
  EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));

  decode(true, 0);
  EXPECT_EQ(ReadFile(prefix + ".json"), "{\"call\":" + std::to_string(call) +
                                            ",\"jpeg_bytes\":25,\"width\":32,\"height\":16,"
                                            "\"return\":0,\"layout\":\"I8 tiles 8x4\"}\n");
  EXPECT_EQ(ReadFile(prefix + ".jpeg.bin").substr(0, 2), "\xFF\xD8");
  // One byte for each of 32 x 16 pixels makes 512; the colour plane has half of both sides, 16 x 8
  // = 128.
  EXPECT_EQ(ReadFile(prefix + ".y.bin").size(), 512u);
  EXPECT_EQ(ReadFile(prefix + ".v.bin").size(), 128u);
  unsetenv("OXBARROW_DUMP_KELVANE_VIDEO_FRAME");
}

}  // namespace
