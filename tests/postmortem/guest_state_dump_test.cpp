/*
 * Checks the text that describes the game's processor and memory after a crash. The tests put
 * small strings and stack frames into guest memory, print them into a string stream and compare
 * the wording. One function is registered for the whole suite, so addresses near it get a name.
 * Broken input matters as much as good: the dump has to get through bad pointers and still print
 * the rest.
 */
#include "postmortem/guest_state_dump.h"

#include <gtest/gtest.h>

#include <cstring>
#include <sstream>

#include "cpu_context.h"
#include "guest_memory.h"
#include "translated_function_registry.h"

namespace {

constexpr u32 kText = 0x80300000;
constexpr u32 kStack = 0x80400000;

class GuestStateDump : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    static constexpr BulkTranslatedFunctionRecord kRecord{
        0x80005000, "walk", [](CpuContext*) {}, kBaseTranslated, 1, 0, 0, 0, 0};
    RegisterBulkTranslatedFunctions(&kRecord, 1);
  }
  void SetUp() override { Memory::Init(Memory::Config::WiiDefaults()); }

  static void Store(u32 address, std::string_view text) {
    std::memcpy(Memory::GetPointer(address, text.size()), text.data(), text.size());
  }
  static std::string Dump(const CpuContext& context) {
    std::ostringstream out;
    SystemBridge::DumpCpuState(out, &context);
    return out.str();
  }
};

struct ValueCase {
  u32 value;
  const char* text;
};

TEST_F(GuestStateDump, NamesWhatAValuePointsAt) {
  // The explicit length keeps the closing zero in the view.
  Store(kText, std::string_view("lamp\0", 5));
  // Two letters are too short to count as text, and the next one holds an unprintable character;
  // both are printed as bare numbers.
  Store(kText + 0x10, std::string_view("ab\0", 3));
  Store(kText + 0x20, std::string_view("ab\x01\0", 4));
  Store(kText + 0x100, std::string(60, 'z'));
  // An address gets the name of the function before it with the distance: 0x80005010 is walk+0x10.
  // 0x41424344 points nowhere, but its four bytes read as letters.
  const ValueCase cases[] = {
      {0x80005000, " r3=0x80005000<walk>"},
      {0x80005010, " r3=0x80005010<walk+0x10>"},
      {0x8001FFFF, " r3=0x8001FFFF"},  // too far behind the function
      {0x80004FFF, " r3=0x80004FFF"},
      {0x41424344, " r3=0x41424344('ABCD')"},
      {kText, " r3=0x80300000(\"lamp\")"},
      {kText + 0x10, " r3=0x80300010"},
      {kText + 0x20, " r3=0x80300020"},
      {kText + 0x100, " r3=0x80300100(\"zzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzzz...\")"},
      {0xCC003000, " r3=0xCC003000"},  // a hardware register is not touched
      {0xFFFFFFFF, " r3=0xFFFFFFFF"},
  };
  for (const ValueCase& row : cases) {
    std::ostringstream out;
    SystemBridge::PrintGuestValue(out, "r3", row.value);
    EXPECT_EQ(out.str(), row.text);
  }
}

TEST_F(GuestStateDump, WalksTheStackAsFarAsItMakesSense) {
  CpuContext context{};
  context.gpr[1] = kStack;
  Memory::Write32(kStack, kStack + 0x20);
  // A frame's return address lies four bytes above the start of the frame before it: frame #0
  // points to 0x80400020, so its savedLR is read from 0x80400024.
  Memory::Write32(kStack + 0x24, 0x80005008);
  Memory::Write32(kStack + 0x20, kStack + 0x40);
  // 0x80400010 - 0x80400040 is -0x30, printed unsigned as 0xFFFFFFD0. The walk shows this frame,
  // #2, and stops.
  Memory::Write32(kStack + 0x40, kStack + 0x10);  // downwards: the chain is broken
  std::string text = Dump(context);
  EXPECT_NE(text.find("[runtime] Stack code refs: +24: 0x80005008<walk+0x8>\n"), std::string::npos)
      << text;
  EXPECT_NE(text.find("#0 sp=0x80400000 prev=0x80400020 size=0x20 savedLR=0x80005008<walk+0x8>"),
            std::string::npos);
  EXPECT_NE(text.find("#2 sp=0x80400040 prev=0x80400010 size=0xFFFFFFD0\n"), std::string::npos);
  EXPECT_EQ(text.find("#3"), std::string::npos);

  // A chain that ends at once: the PC line must follow right after frame #0.
  Memory::Write32(kStack, 0);
  text = Dump(context);
  EXPECT_NE(text.find("#0 sp=0x80400000 prev=(unmapped)\n[runtime] PC="), std::string::npos)
      << text;

  // A hardware register, the last word of the address space, the last eight bytes of main memory
  // and an odd spot near zero. The dump must reach its last registers with each.
  for (const u32 stack : {0xCC003000u, 0xFFFFFFFCu, 0x817FFFF8u, 0x00000002u}) {
    context.gpr[1] = stack;
    EXPECT_NE(Dump(context).find("GPR24-31:"), std::string::npos) << stack;
  }
}

TEST_F(GuestStateDump, ExplainsAJumpToNothing) {
  CpuContext context{};
  const u32 nowhere = 0;
  std::ostringstream out;
  SystemBridge::DumpCrashHeuristics(out, &context, &nowhere);
  EXPECT_NE(out.str().find("jumped to address 0"), std::string::npos);
  EXPECT_NE(out.str().find("'this' pointer) is NULL"), std::string::npos);

  out.str("");
  // Without a context nothing is printed, even though the address is known.
  SystemBridge::DumpCrashHeuristics(out, nullptr, &nowhere);
  EXPECT_EQ(out.str(), "");
}

}  // namespace
