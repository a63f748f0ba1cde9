// What the copy setters write to the command stream, and the line counts of the video hardware.
#include <gtest/gtest.h>

#include <vector>

#include "gx/gx_copy.h"
#include "ochre/stream/stream_writer.h"

namespace {

using namespace ochre::gx;

// Runs one setter against an emptied buffer and cuts what it wrote into commands of five bytes:
// 0x61, then a word with its high byte first, whose top byte is the register number. A plain
// function pointer is taken, so the lambdas passed in must capture nothing.
std::vector<u32> WrittenRegisters(void (*call)()) {
  fifo::clear_buffer();
  call();
  std::vector<u32> words;
  const u8* bytes = fifo::get_buffer_data();
  for (u32 i = 0; i < fifo::get_buffer_size(); i += 5) {
    EXPECT_EQ(bytes[i], 0x61);
    words.push_back(u32{bytes[i + 1]} << 24 | bytes[i + 2] << 16 | bytes[i + 3] << 8 |
                    bytes[i + 4]);
  }
  fifo::clear_buffer();
  return words;
}

TEST(CopySettings, WriteTheRegisters) {
  struct Case {
    const char* name;
    void (*call)();
    std::vector<u32> words;
  };
  // Sizes are stored less one: 479 << 10 | 639 gives 0x077E7F. The stride counts 16 pixels, so 640
  // becomes 0x28, and a scale of 1 is stored as 256.
  const Case cases[] = {
      {"source", [] { GXSetDispCopySrc(0, 0, 640, 480); }, {0x49000000, 0x4A077E7F}},
      {"stride", [] { GXSetDispCopyDst(640, 480); }, {0x4D000028}},
      {"scale", [] { GXSetDispCopyYScale(1); }, {0x4E000100}},
      {"clear",
       [] {
         GXSetCopyClear({1, 2, 3, 4}, 0x123456);
       },
       {0x4F000401, 0x50000203, 0x51123456}},
      {"neutral filter",
       [] { GXSetCopyFilter(false, nullptr, false, nullptr); },
       {0x01666666, 0x02666666, 0x03666666, 0x04666666, 0x53595000, 0x54000015}},
      {"bounding box", [] { GXClearBoundingBox(); }, {0x550003FF, 0x560003FF}},
  };
  for (const Case& c : cases) EXPECT_EQ(WrittenRegisters(c.call), c.words) << c.name;
}

TEST(CopySettings, LineCounts) {
  // The line count returned below depends on this source height, so it has to be set first.
  GXSetDispCopySrc(0, 0, 640, 480);
  EXPECT_EQ(GXSetDispCopyYScale(1), 480u);
  fifo::clear_buffer();
  // 256 / 192 is stored as exactly 192, hence 480 * 256 / 192 = 640.
  EXPECT_EQ(GXGetNumXfbLines(480, 256.0f / 192), 640u);
  EXPECT_EQ(GXGetNumXfbLines(480, 0.5f), 1024u);  // the register cannot hold it
  EXPECT_EQ(GXGetNumXfbLines(0, 1), 0u);
  EXPECT_FLOAT_EQ(GXGetYScaleFactor(528, 480), 479.0f / 528);
  EXPECT_FLOAT_EQ(GXGetYScaleFactor(480, 480), 1);
}

}  // namespace
