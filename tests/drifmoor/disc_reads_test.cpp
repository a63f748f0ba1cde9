// The disc library's reads, and the decoder of compressed files.
#include <gtest/gtest.h>

#include <stdexcept>

#include "disc/dvd_services.h"
#include "disc/file_table.h"
#include "drifmoor/dvd/entries.h"
#include "drifmoor/dvd/yaz0.h"
#include "tests/drifmoor/guest/program.h"

// The drive: each byte is its place, and a scratch runs through "/Folder/bad".
bool DVD_HLE_ReadKelvanePartition(u32 destination, u32 length, u64 byteOffset) {
  // Comes first, so an empty read succeeds whatever its place and target are.
  if (length == 0) return true;
  // Throws instead of returning false, so the callers have to turn an exception into the library's
  // error code. Its text is expected in their message.
  if (byteOffset >= 0x300 && byteOffset < 0x400) throw std::runtime_error("the disc is scratched");
  if (!Memory::Contains(destination, length)) return false;
  // The low eight bits of the place: a read from 0x110 starts with 0x10, which shows the tests
  // where the data came from.
  for (u32 i = 0; i < length; ++i) Memory::Write8(destination + i, static_cast<u8>(byteOffset + i));
  return true;
}

namespace {

constexpr u32 kInfo = 0x80600000, kTarget = 0x80600100, kTable = 0x81700000;
constexpr u32 kNoMemory = 0x70000000;

std::vector<std::pair<s32, u32>> g_heard;
const GuestFunction kCallback(0x80409000, "read_done", [](CpuContext* context) {
  g_heard.emplace_back(static_cast<s32>(context->gpr[3]), context->gpr[4]);
});

class DrifmoorDisc : public testing::Test {
 protected:
  void SetUp() override {
    Memory::Init(Memory::Config::WiiDefaults());
    // The gaps and overlaps matter. "a" ends at 0x150, so 0x180 belongs to no file. "far" lies at
    // 6 GiB, beyond what 32 bits of bytes can name. "empty" shares its place with "beside" and
    // must not hide it.
    const std::vector<u8> table = WriteFileTable(
        {.folder = true,
         .children = {{.name = "a", .offset = 0x100, .size = 0x50},
                      {.name = "Folder",
                       .folder = true,
                       .children = {{.name = "bad", .offset = 0x300, .size = 0x40},
                                    {.name = "far", .offset = 0x180000000, .size = 0x10}}},
                      {.name = "beside", .offset = 0x500, .size = 0x10},
                      {.name = "empty", .offset = 0x500, .size = 0}}});
    for (u32 i = 0; i < table.size(); ++i) Memory::Write8(kTable + i, table[i]);
    // The console keeps the address and the size of the file table in these two words of low
    // memory.
    Memory::Write32(0x80000038, kTable);
    Memory::Write32(0x8000003C, static_cast<u32>(table.size()));
  }
  CpuContext registers_{};
  const CpuContextScope scope_{&registers_};
};

TEST_F(DrifmoorDisc, FilesAreReadUpToTheirEnd) {
  // A start of 0x40 words is byte 0x100, the file "a" of 0x50 bytes. From 0x4C just 4 of the 100
  // wanted bytes are left, so the read is shortened, but an offset of 0x50 is already an error.
  // 0x60 words is 0x180, between the files.
  const struct {
    const char* what;
    u32 start;  // in words
    u32 target;
    s32 length, offset;
    s32 result;
    const char* reason;  // null: none
  } cases[] = {
      {"start", 0x40, kTarget, 16, 0, 16, nullptr},
      {"end", 0x40, kTarget, 100, 0x4C, 4, nullptr},
      {"nothing", 0x40, kTarget, 0, 0, 0, nullptr},
      {"beyond 4 GiB", 0x60000000, kTarget, 16, 0, 16, nullptr},
      {"at an empty file's place", 0x140, kTarget, 16, 0, 16, nullptr},
      {"behind the end", 0x40, kTarget, 1, 0x50, -3, "read offset is outside the indexed DVD file"},
      {"no file", 0x60, kTarget, 1, 0, -3,
       "DVD file info does not reference a published FST extent"},
      {"negative", 0x40, kTarget, 1, -1, -3, "negative DVD read offset or length"},
      {"no memory", 0x40, kNoMemory, 1, 3, -3, "DVD read destination is outside guest memory"},
      {"scratched", 0xC0, kTarget, 1, 2, -3, "the disc is scratched"},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.what);
    Memory::Write32(kInfo + 0x30, row.start);
    // The same failure is told the first time and stays silent when it is repeated, though the
    // result is still -3.
    for (const bool again : {false, true}) {
      testing::internal::CaptureStderr();
      EXPECT_EQ(func_8015E834(kInfo, row.target, row.length, row.offset), row.result);
      const std::string said = testing::internal::GetCapturedStderr();
      EXPECT_EQ(!said.empty(), row.reason && !again) << said;
      if (row.reason && !again) {
        EXPECT_NE(said.find(row.reason), std::string::npos) << said;
      }
    }
    // The info block keeps the state at 0x0C, -1 after a failure, and the bytes read at 0x20, 0
    // after a failure.
    EXPECT_EQ(static_cast<s32>(Memory::Read32(kInfo + 0x0C)), row.result < 0 ? -1 : 0);
    EXPECT_EQ(static_cast<s32>(Memory::Read32(kInfo + 0x20)), std::max(row.result, 0));
    if (row.result > 0) {
      // For 0x60000000 the product wraps around in 32 bits, but its low byte, the one compared,
      // stays right.
      EXPECT_EQ(Memory::Read8(kTarget), static_cast<u8>(row.start * 4 + row.offset));
    }
  }
}

TEST_F(DrifmoorDisc, PlacesAreReadWholeOrNotAtAll) {
  // A place may be given in bytes or in words, and the file table decides. 0x44 is in no file as
  // bytes but is 0x110 as words. 0x140 fits both ways, in "a" as bytes and in "beside" as words,
  // and the bytes win. A length of 0 means the rest of the file, 0x150 - 0x140 = 0x10. Reading too
  // much is refused here, not shortened.
  const struct {
    const char* what;
    u32 length, offset;
    s32 bytes;
    u32 first;
  } cases[] = {
      {"by bytes", 16, 0x110, 16, 0x10},      {"by words", 16, 0x44, 16, 0x10},
      {"the rest", 0, 0x140, 0x10, 0x40},     {"beyond 4 GiB, by words", 4, 0x60000001, 4, 4},
      {"too much", 0x20, 0x140, -3, 0},       {"nowhere", 4, 0x60, -3, 0},
      {"negative", 0x80000000, 0x100, -3, 0}, {"scratched", 4, 0x310, -3, 0},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.what);
    g_heard.clear();
    EXPECT_EQ(func_801628CC(kInfo, kTarget, static_cast<s32>(row.length), row.offset, 0x80409000),
              row.bytes >= 0);
    // The callback has run once by the time the call returns, for failures too, with the byte
    // count or -3 and the info block.
    EXPECT_EQ(g_heard, (std::vector<std::pair<s32, u32>>{{row.bytes, kInfo}}));
    EXPECT_TRUE(row.bytes < 0 || Memory::Read8(kTarget) == row.first);

    if (row.length == 0) continue;  // nothing to do for the drive
    g_heard.clear();
    // Overwrites the byte of the read before, so that the drive's own read has to bring it again.
    Memory::Write8(kTarget, 0xEE);
    EXPECT_EQ(func_80165708(kTarget, row.length, row.offset, 0x80409000), row.bytes >= 0);
    // The drive's callback gets 1 for success and 2 for an error, not a number of bytes.
    EXPECT_EQ(g_heard[0].first, row.bytes >= 0 ? 1 : 2);
    EXPECT_TRUE(row.bytes < 0 || Memory::Read8(kTarget) == row.first);
  }
}

TEST_F(DrifmoorDisc, TheDriveKnowsItsDisc) {
  // The letters QX7N, the start of the disc's id.
  Memory::Write32(0x80000000, 0x5158374E);
  // The pattern shows how far each answer reaches: the first call changes six bytes, the second
  // seven.
  for (u32 i = 0; i < 16; ++i) Memory::Write32(kTarget + i * 4, 0xEEEEEEEE);
  EXPECT_EQ(func_80166330(kTarget, 32, 0, 0x12345678), 1u);  // nobody has this callback
  EXPECT_EQ(Memory::Read64(kTarget), 0x5158374E3031EEEEu);
  EXPECT_EQ(func_80164AAC(kTarget), 1u);
  EXPECT_EQ(Memory::Read64(kTarget), 0x5158374E303101EEu);
  // A null target is accepted, while a target outside of memory fails further down.
  EXPECT_EQ(func_80164AAC(0), 1u);
  EXPECT_EQ(func_80165A30(kTarget), 1u);
  EXPECT_EQ(Memory::Read32(kTarget + 12), 0u);
  EXPECT_EQ(func_80166330(kNoMemory, 32, 0, 0), 0u);
}

TEST(Yaz0, IsUnpackedOrRefused) {
  using enum Yaz0Result;
  // Each flag byte covers eight items from its top bit down: 1 is a plain byte, 0 a copy. In 0x30
  // 0x00 the 3 means 3 + 2 = 5 bytes and the rest a distance of 0 + 1, so "a" becomes six letters.
  // With a leading 0 a third byte holds the length: 0x02 + 0x12 = 20. A copy may read what it has
  // just written.
  const struct {
    const char* what;
    std::vector<u8> input;
    size_t length;
    Yaz0Result result;
    std::string_view output;
  } cases[] = {
      {"bytes", {0xE0, 'a', 'b', 'c'}, 3, kDone, "abc"},
      {"a run", {0x80, 'a', 0x30, 0x00}, 6, kDone, "aaaaaa"},
      {"a copy", {0xC0, 'a', 'b', 0x20, 0x01}, 6, kDone, "ababab"},
      {"a long run", {0x80, 'a', 0x00, 0x00, 0x02}, 21, kDone, "aaaaaaaaaaaaaaaaaaaaa"},
      {"nine items", {0xFF, 1, 2, 3, 4, 5, 6, 7, 8, 0x80, 9}, 9, kDone, "\1\2\3\4\5\6\7\10\11"},
      {"more input than output", {0xE0, 'a', 'b', 'c'}, 2, kDone, "ab"},
      {"a copy of nothing", {0x00, 0x10, 0x00}, 3, kReferenceBeforeOutput, ""},
      {"a copy from before the start", {0x80, 'a', 0x10, 0x01}, 9, kReferenceBeforeOutput, "a"},
      {"a copy past the end", {0x80, 'a', 0x30, 0x00}, 5, kOutputOverrun, "aaaaa"},
      {"no input", {}, 1, kInputEnds, ""},
      {"flags alone", {0x80}, 1, kInputEnds, ""},
      {"half a copy", {0x80, 'a', 0x10}, 9, kInputEnds, "a"},
      {"a long copy without length", {0x80, 'a', 0x00, 0x00}, 9, kInputEnds, "a"},
  };
  for (const auto& row : cases) {
    std::string output(row.length, '\0');
    EXPECT_EQ(DecodeYaz0(row.input, {reinterpret_cast<u8*>(output.data()), row.length}), row.result)
        << row.what;
    // On an error just the part decoded before it is compared. A copy past the end still fills the
    // output up to its last byte.
    EXPECT_EQ(output.substr(0, row.output.size()), row.output) << row.what;
  }
}

TEST_F(DrifmoorDisc, CompressedFilesWithoutContentsAreLeftAlone) {
  // The unpacked length is signed: zero and negative values come back as they are, and the target
  // stays untouched.
  for (const u32 length : {0u, 0x80000000u, 0xFFFFFFFFu}) {
    Memory::Write32(kInfo + 4, length);
    Memory::Write32(kTarget, 0x12345678);
    EXPECT_EQ(func_80218C2C(kInfo, kTarget), static_cast<s32>(length));
    EXPECT_EQ(Memory::Read32(kTarget), 0x12345678u);
  }
}

}  // namespace
