// The mouse and the game's view: when the gate is open, and what the hooks leave in the game's
// objects.
#include "input/mouse_look.h"

#include <gtest/gtest.h>

#include <cmath>

#include "config/user_config.h"
#include "guest_memory.h"
#include "input/input_blocked.h"
#include "input/key_bindings.h"
#include "input_hooks.h"
#include "tests/input/input_room.h"

namespace {

constexpr u32 kPlayer = 0x80400000;
constexpr u32 kScene = 0x80410000;
constexpr u32 kFrameTime = 0x80411000;
constexpr u32 kTuning = 0x80420000;
// Put into f1 before a hook runs. Getting it back means the hook kept out, which differs from 0,
// the answer of an open gate without movement. 0.25 is exact in binary, so it can be compared with
// EXPECT_EQ.
constexpr f64 kUntouched = 0.25;

void WriteFloat(u32 address, f32 value) { Memory::WriteFloat32(address, value); }
f32 ReadFloat(u32 address) { return std::bit_cast<f32>(Memory::Read32(address)); }

class MouseLook : public testing::Test {
 protected:
  void SetUp() override {
    // Covers the player, scene, frame time and tuning blocks up to 0x8042FFFF. Some tests call
    // SetUp again for each row, and this removes what the last row wrote.
    for (u32 address = kPlayer; address < kPlayer + 0x30000; address += 4)
      Memory::Write32(address, 0);
    // Each of the first three rows points to the block in which the next address lies: kScene +
    // 0x134 is 0x34 into the block at kScene + 0x100. The 0x8067.... addresses are fixed places
    // outside the cleared range; two of them reach the tuning through a second pointer.
    const std::pair<u32, u32> words[] = {
        {kScene + 0x38, kScene + 0x100},    {kScene + 0x134, kScene + 0x200},
        {kScene + 0x230, kScene + 0x300},   {0x8067D784, kScene + 0x400},
        {kScene + 0x400, kTuning},          {0x8067D788, kScene + 0x404},
        {kScene + 0x404, kTuning + 0x1000}, {0x8067DC0C, kTuning + 0x4000}};
    for (const auto& [address, value] : words) Memory::Write32(address, value);
    // These bytes let the gate open; TheGateClosesWithTheGamesState clears three of them one at a
    // time.
    Memory::Write8(kPlayer + 0x34EC, 0x20);
    for (const u32 command : {0x35CA, 0x35CB, 0x35FF, 0x3600}) Memory::Write8(kPlayer + command, 1);
    WriteFloat(kFrameTime, 1.0f / 60);
    WriteFloat(kTuning + 0x1D0, 20);
    WriteFloat(kTuning + 0xDC, 1);
    WriteFloat(kTuning + 0x3BC, 90);
    SendFocus(true);
    SendMotion(320, 240);
    Turn();  // opens the gate, so that the cursor is caught
    KelvaneMouseLook::ServiceHost();
  }
  void TearDown() override {
    SendFocus(false);
    KelvaneMouseLook::ServiceHost();
    // The settings outlive the fixture, so a changed one would leak into the next test.
    // Sensitivity isn't put back here.
    RuntimeConfigFile::Get().mouse_look_smoothing.Set(0);
    RuntimeConfigFile::Get().mouse_look_invert_y.Set(false);
  }

  static void Move(f32 dx, f32 dy) {
    // The cursor stays in the middle of the window and only the relative movement counts.
    // SampleCursor has to follow for the hooks to see it.
    SendMotion(320, 240, dx, dy);
    KelvaneMouseLook::SampleCursor();
  }
  // What the game's turn function returns.
  static f64 Turn(u32 player = kPlayer) {
    CpuContext context{};
    SetFprDouble(context, 1, kUntouched);
    // The hook takes the turn from f1 and leaves its own there.
    KelvaneMouseLookAfterTurn(&context, player, kFrameTime, kScene);
    return FprDouble(context, 1);
  }
  static f32 Pitch() {
    KelvaneMouseLookAfterPitch(nullptr, kPlayer, kFrameTime, kScene);
    return ReadFloat(kPlayer + 0x780);
  }
};

constexpr f32 kDegree = 0.01745329f;

TEST_F(MouseLook, MovementsTurnTheView) {
  ASSERT_TRUE(g_testCursor.caught);
  Move(10, 0);
  Move(10, 0);
  // Both moves add up: 20 pixels at 0.2 degrees are 4 degrees, divided by what the game turns in a
  // frame, its speed of 20 times 1/60 s. Right is negative.
  EXPECT_NEAR(Turn(), -20 * 0.2f * kDegree / (20.0f / 60), 1e-5);
  EXPECT_EQ(ReadFloat(kPlayer + 0x3C20), 0.5f);
  // The first call used up the movement.
  EXPECT_EQ(Turn(), 0);
  Move(-5000, 0);
  // 5000 pixels would ask for far more than a full turn of the stick, so the result stops at 1.
  EXPECT_EQ(Turn(), 1);

  RuntimeConfigFile::Get().mouse_look_smoothing.Set(0.5f);
  Turn();
  // Each call halves what is left, so after 40 nothing measurable remains to disturb the next
  // values.
  for (int i = 0; i < 40; ++i) Turn();  // to rest
  Move(10, 0);
  const f64 first = Turn();
  // With smoothing at 0.5 the first frame gets 5 of the 10 pixels and the next one half of that.
  // The 3 is 1 / (20 / 60).
  EXPECT_NEAR(first, -5 * 0.2f * kDegree * 3, 1e-5);
  EXPECT_NEAR(Turn(), first / 2, 1e-5);
}

TEST_F(MouseLook, TheGamesOwnSpeedDecides) {
  struct Row {
    u32 address;
    u32 value;
    u32 speedAt;  // the multiplier's place
  };
  // The stage's kind, then the ground's.
  for (const Row& row :
       {Row{kTuning + 0x4000 + 0x142C, 1, 0xFC}, Row{kTuning + 0x4000 + 0x142C, 2, 0x11C},
        Row{kPlayer + 0x30C, 5, 0xDC + 24}, Row{kPlayer + 0x30C, 6, 0xDC + 20},
        Row{kPlayer + 0x30C, 12, 0xDC}}) {
    SetUp();
    Memory::Write32(row.address, row.value);
    // The usual multiplier becomes 0, so reading the wrong one can't give the expected turn. The
    // order matters: in the last row speedAt is this same place, and the 2 must win.
    WriteFloat(kTuning + 0xDC, 0);
    WriteFloat(kTuning + row.speedAt, 2);
    Move(10, 0);
    // The multiplier of 2 makes the speed 40, so the same movement needs half the turn.
    EXPECT_NEAR(Turn(), -10 * 0.2f * kDegree / (40.0f / 60), 1e-5) << std::hex << row.speedAt;
  }
}

TEST_F(MouseLook, PitchStopsAtItsLimits) {
  // The steps build on each other: 50 pixels up give 10 degrees, the next move stops at 40, the
  // one down at -30. Inverted, 50 pixels down then raise the view by 10, to -20.
  Move(0, -50);
  EXPECT_NEAR(Pitch(), 10 * kDegree, 1e-5);
  Move(0, -5000);
  EXPECT_NEAR(Pitch(), 40 * kDegree, 1e-5);
  Move(0, 5000);
  EXPECT_NEAR(Pitch(), -30 * kDegree, 1e-5);
  RuntimeConfigFile::Get().mouse_look_invert_y.Set(true);
  Move(0, 50);
  EXPECT_NEAR(Pitch(), -20 * kDegree, 1e-5);

  // The eased pitch is there at once.
  WriteFloat(kPlayer + 0x3C1C, 3);
  // The field at 0x3C1C was set to 3 beforehand, so the 0 below has to come from this call.
  KelvaneMouseLookAfterFreeLookEase(nullptr, kPlayer, kScene, 0);
  EXPECT_NEAR(ReadFloat(kPlayer + 0x77C), -20 * kDegree, 1e-5);
  EXPECT_EQ(ReadFloat(kPlayer + 0x3C1C), 0);
}

TEST_F(MouseLook, TheCameraFollowsWithoutALimitForOneCall) {
  u32 saved = 0;
  Pitch();
  // Begin swaps the limit of 90 for a huge one and fills saved with what End needs to put it back,
  // so the two belong in pairs around one camera call.
  ASSERT_TRUE(KelvaneMouseLookCameraBegin(nullptr, 0, 0, &saved));
  EXPECT_EQ(ReadFloat(kTuning + 0x3BC), 1'000'000);
  KelvaneMouseLookCameraEnd(saved);
  EXPECT_EQ(ReadFloat(kTuning + 0x3BC), 90);
  Memory::Write8(kPlayer + 0x3B40, 1);  // the game holds the pitch
  Pitch();
  EXPECT_FALSE(KelvaneMouseLookCameraBegin(nullptr, 0, 0, &saved));
}

TEST_F(MouseLook, TheGateClosesWithTheGamesState) {
  struct Row {
    u32 address;
    u8 value;
  };
  // The last row changes only the top byte of a big-endian pointer: 0x80410100 becomes 0x70410100,
  // outside guest memory. The cinematic flag lies 0x38 into the block at kScene + 0x300.
  const Row rows[] = {
      {kPlayer + 0x35B, 2},  {kPlayer + 0x35B, 3},     {kPlayer + 0x373, 1},
      {kPlayer + 0x373, 3},  {kPlayer + 0x3C18, 0x80}, {kPlayer + 0x34EC, 0},
      {kPlayer + 0x35CA, 0}, {kPlayer + 0x35CB, 0},    {kScene + 0x338, 0x20},  // a cinematic
      {kScene + 0x38, 0x70}};  // a scene that can't be read
  for (const Row& row : rows) {
    // Opens the gate again, so that the row's single byte is what closes it.
    SetUp();
    Memory::Write8(row.address, row.value);
    Move(10, 0);
    EXPECT_EQ(Turn(), kUntouched) << std::hex << row.address;
    WriteFloat(kPlayer + 0x780, 0.125f);
    EXPECT_EQ(Pitch(), 0.125f) << std::hex << row.address;
  }
}

// While the game loads, its pointers lead anywhere.
TEST_F(MouseLook, WildPointersChangeNothing) {
  EXPECT_EQ(Turn(0x81A00000), kUntouched);
  // Null, an address beyond the console's first memory bank, and one so high that adding a field's
  // offset wraps past 32 bits to a small address.
  for (const u32 wild : {0u, 0x81A00000u, 0xFFFFFFF0u}) {
    SetUp();
    // Runs with good pointers first, so the refusal by Begin below comes from the pointer that
    // goes bad afterwards.
    Pitch();
    Memory::Write32(0x8067D784, wild);
    Move(10, 0);
    EXPECT_EQ(Turn(), kUntouched);
    u32 saved;
    EXPECT_FALSE(KelvaneMouseLookCameraBegin(nullptr, 0, 0, &saved));
    KelvaneMouseLookCameraEnd(0);
    // Nothing is checked after these two calls; the test is that they return.
    KelvaneMouseLookAfterPitch(nullptr, wild, wild, wild);
    KelvaneMouseLookAfterFreeLookEase(nullptr, wild, wild, wild);
  }
}

TEST_F(MouseLook, TheCursorIsFreeWhenTheViewIsNot) {
  // Turn brings the gate up to date and ServiceHost then catches or frees the cursor, so a change
  // shows only after both, in this order.
  const auto caught = [] {
    Turn();
    KelvaneMouseLook::ServiceHost();
    return g_testCursor.caught;
  };
  EXPECT_TRUE(caught());
  InputBindings::SetInputBlocked(true);
  EXPECT_FALSE(caught());
  InputBindings::SetInputBlocked(false);
  EXPECT_TRUE(caught());
  SendFocus(false);
  EXPECT_FALSE(caught());
  SendFocus(true);
  EXPECT_TRUE(caught());

  // The player's key: once a press, and kept.
  SendKey(SDL_SCANCODE_L, true);
  SendKey(SDL_SCANCODE_L, true, true);
  EXPECT_FALSE(KelvaneMouseLook::Enabled());
  EXPECT_FALSE(caught());
  // Eligible still says yes, as the game would allow the view; it is the player who switched it
  // off.
  EXPECT_TRUE(KelvaneMouseLook::Eligible());
  SendKey(SDL_SCANCODE_L, false);
  SendKey(SDL_SCANCODE_L, true);
  SendKey(SDL_SCANCODE_L, false);
  EXPECT_TRUE(caught());
}

TEST_F(MouseLook, SettingsStayInRange) {
  // NAN has its own row because every comparison with it is false, so a plain clamp would let it
  // through. Keep 0.2 last: TearDown doesn't reset the sensitivity, and the turn and pitch tests
  // count on 0.2.
  for (const auto& [wanted, got] :
       {std::pair{0.0f, 0.02f}, {NAN, 0.02f}, {5.0f, 1.0f}, {0.2f, 0.2f}}) {
    RuntimeConfigFile::Get().mouse_look_sensitivity.Set(wanted);
    EXPECT_EQ(KelvaneMouseLook::SensitivityDegPerPixel(), got);
  }
  for (const auto& [wanted, got] : {std::pair{-1.0f, 0.0f}, {2.0f, 0.9f}}) {
    RuntimeConfigFile::Get().mouse_look_smoothing.Set(wanted);
    EXPECT_EQ(KelvaneMouseLook::Smoothing(), got);
  }
}

TEST(PointerFilter, OnlyThePointersTwoAreBypassed) {
  Memory::Write32(0x8067DC18, 0x80430000);
  // Only the filters at 0xC54 and 0xC68 from the pointer's target give the raw 0.5. The others,
  // the target itself included, keep what f1 held.
  for (const auto& [filter, result] : {std::pair{0x80430C54u, 0.5},
                                       {0x80430C68u, 0.5},
                                       {0x80430C58u, kUntouched},
                                       {0x80430000u, kUntouched}}) {
    CpuContext context{};
    SetFprDouble(context, 1, kUntouched);
    KelvanePointerFilterAfter(&context, filter, 0.5);
    EXPECT_EQ(FprDouble(context, 1), result) << std::hex << filter;
  }
  // Later tests shouldn't find a pointer to these made-up filters.
  Memory::Write32(0x8067DC18, 0);
}

}  // namespace
