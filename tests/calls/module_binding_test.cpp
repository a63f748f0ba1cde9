// Modules of the sample game, linked by its own loader and then changed: what the runtime accepts
// as the module that was translated, and what it refuses.
#include <gtest/gtest.h>

#include <algorithm>

#include "embedded_image.h"
#include "guest_dispatch.h"
#include "guest_memory.h"
#include "os/guest_fiber_manager.h"
#include "rso_modules.h"
#include "sample/guest/module_loader.h"
#include "sample/tool/module_image.h"

namespace {

constexpr u32 kNear = Module::kNearPlace, kFar = Module::kFarPlace;
// Offsets from the start of the image. Added to kNear or kFar they give the place in memory, added
// to 0x80690000 the address the code was translated for.
constexpr u32 kProlog = 0x78, kEpilog = 0xA0, kDraw = 0xC0,
              kRecord = 0x100;  // in the comets' image
constexpr u32 kColour = 0xFFD080FF;

// A module is linked into guest memory, bound when its prolog is called and released by its
// epilog. Functions and data sections are set up once for the suite, memory and context for each
// test.
class ModuleBinding : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    Memory::Init(Memory::Config::WiiDefaults());
    InitializeDataSections();
    TranslatedFunctionRegistry::Finalize();
  }
  void SetUp() override {
    Memory::Init(Memory::Config::WiiDefaults());
    InitializePersistentCpuContext();
    context_ = *GetPersistentCpuContext();
    context_.gpr[1] = 0x81700000;
  }
  // A binding outlives the memory it refers to, so a module still bound is released through its
  // own epilog. The runtime address is looked up because the tests put modules at different
  // places.
  void TearDown() override {
    for (const u32 module : {1, 3}) {
      if (IsBound(module))
        Call(PPC_RsoRuntimeAddress(module, module == 1 ? 0x806900A0 : 0x806900A8));
    }
  }
  // Looking up an address throws for a module that is not bound. For a bound one, 0 lies outside
  // the image and simply comes back.
  static bool IsBound(u32 module) {
    try {
      PPC_RsoNominalAddress(module, 0);
      return true;
    } catch (const std::runtime_error&) {
      return false;
    }
  }

  // Copies the file to its place and has the game link it, without starting it.
  void Link(const ModulePlan& plan, u32 place) {
    const std::vector<u8> file = BuildModuleFile(plan);
    std::copy(file.begin(), file.end(), Memory::GetPointer(place, file.size()));
    context_.gpr[3] = place;
    InvokeIndirectCpu(0x80012674, &context_);
  }
  u32 Call(u32 address) {
    const CpuContextScope scope(&context_);
    InvokeIndirectCpu(address, &context_);
    return context_.gpr[3];
  }
  // The message of what the call threw, or an empty string if it returned.
  std::string Failure(u32 address) {
    try {
      Call(address);
    } catch (const std::exception& error) {
      return error.what();
    }
    return "";
  }
  CpuContext context_;
};

// The image is 0x140 bytes long, so 0x8069013F is its last translated address. Past the end the
// two directions differ: a runtime address comes back unchanged, while a translated one throws.
// The second round shows that the epilog frees the module for another place.
TEST_F(ModuleBinding, FollowsTheModuleThroughMemory) {
  for (const u32 place : {kNear, kFar}) {
    Link(kModules[0], place);
    Call(place + kProlog);
    EXPECT_EQ(PPC_RsoRuntimeAddress(1, 0x80690078), place + kProlog);
    EXPECT_EQ(PPC_RsoNominalAddress(1, place + 0x13F), 0x8069013Fu);
    EXPECT_EQ(PPC_RsoNominalAddress(1, place + 0x140), place + 0x140);  // behind the last section
    EXPECT_THROW(PPC_RsoRuntimeAddress(1, 0x80690140), std::runtime_error);
    EXPECT_EQ(Call(place + kDraw), kColour);
    EXPECT_FALSE(KelvaneFrontEndActive());
    context_.gpr[3] = place + kRecord;
    Call(place + kEpilog);
    EXPECT_THROW(PPC_RsoRuntimeAddress(1, 0x80690078), std::runtime_error);
  }
  Link(kModules[1], kNear);
  Call(kNear + 0x80);
  EXPECT_TRUE(KelvaneFrontEndActive());
  Call(kNear + 0xA8);
  EXPECT_FALSE(KelvaneFrontEndActive());
}

TEST_F(ModuleBinding, AThunkKeepsItsRegister) {
  Link(kModules[0], kFar);
  Call(kFar + kProlog);
  // The first import of the far module leads through a thunk.
  const u32 branch = Memory::Read32(kFar + kProlog + 0x14);
  // The mask leaves the distance of a relative branch without its two flag bits. No sign is
  // extended, so the thunk has to lie behind the branch.
  const u32 thunk = kFar + kProlog + 0x14 + (branch & 0x03FFFFFC);
  // The thunk first stores register 12 on the stack, since it needs that register to build the
  // target for ctr.
  EXPECT_EQ(Memory::Read32(thunk), 0x91810004u);
  context_.gpr[12] = 0x1234;
  context_.gpr[3] = 0x5678;
  Call(thunk);
  EXPECT_EQ(context_.gpr[12], 0x1234u);
  EXPECT_EQ(context_.ctr, 0x80012690u);
  EXPECT_EQ(Memory::Read32(Module::kRecords + 4), 0x5678u);
}

// The change is made after linking and before the prolog, where the bytes are compared. Relocated
// fields are reported by kind, other bytes by one common message. In the last case the epilog
// would start at 0xA4 instead of 0xA0, one instruction too late. A refused module must not stay
// bound.
TEST_F(ModuleBinding, AnyChangedByteIsFound) {
  const struct {
    const char* what;
    u32 offset;
    u8 value;
    const char* failure;
  } cases[] = {
      {"code", kProlog + 0x0B, 0x15,
       "RSO section bytes differ outside the verified relocation fields"},
      {"data", kRecord + 0x1F, 1,
       "RSO section bytes differ outside the verified relocation fields"},
      {"variables", 0x120, 1, "RSO section bytes differ outside the verified relocation fields"},
      {"a branch's link bit", kProlog + 0x17, 0,
       "RSO REL24 differs from the verified SDK relocation"},
      {"a low half", kProlog + 0x13, 0xFF, "RSO LO/HA differs from the verified SDK relocation"},
      {"a high half", kProlog + 0x0F, 0xFF, "RSO LO/HA differs from the verified SDK relocation"},
      {"an address", kRecord + 0x07, 0xFF, "RSO ADDR32 differs from the verified SDK relocation"},
      {"the epilog's address", 0x2B, 0xA4,
       "SDK RSO epilog is outside the verified translated entries"},
  };
  for (const auto& c : cases) {
    // Linking afresh undoes the previous change, so a failure has one cause.
    Link(kModules[0], kNear);
    Memory::Write8(kNear + c.offset, c.value);
    EXPECT_EQ(Failure(kNear + kProlog), c.failure) << c.what;
    EXPECT_FALSE(IsBound(1)) << c.what;
  }
}

TEST_F(ModuleBinding, WhatLooksLikeNoModuleIsNone) {
  Link(kModules[0], kNear);
  Memory::Write32(kNear + 0x18, 2);  // a later format
  EXPECT_FALSE(KELVANE_RSO_TryInvoke(kNear + kProlog, &context_));
  // Put back first, so that the next refusal is due to the table alone.
  Memory::Write32(kNear + 0x18, 1);
  // Only 8 bytes remain from here to the end of the first memory at 0x81800000.
  Memory::Write32(kNear + 0x0C, 0x817FFFF8);  // the table runs out of memory
  EXPECT_FALSE(KELVANE_RSO_TryInvoke(kNear + kProlog, &context_));
  for (const u32 address : {0x80000010u, 0x80800000u, 0x97FFFFFCu, 0xC0900078u}) {
    EXPECT_FALSE(KELVANE_RSO_TryInvoke(address, &context_)) << std::hex << address;
  }
}

TEST_F(ModuleBinding, AModuleThatWasDroppedSilentlyGivesWay) {
  Link(kModules[0], kNear);
  Call(kNear + kProlog);
  // The title's prolog comes to lie on one of the comets' functions.
  const u32 place = kNear + kEpilog - 0x80;
  // With place at kNear + 0x20, the new prolog is at kNear + 0xA0, the epilog of the module still
  // bound. The call must reach what is in memory now and not the old function.
  Link(kModules[1], place);
  Call(place + 0x80);
  EXPECT_FALSE(IsBound(1));
  EXPECT_TRUE(KelvaneFrontEndActive());
  EXPECT_EQ(Call(place + 0xC8), 0x80C0FFFFu);

  // The same module at another place, without a word about the first.
  Link(kModules[1], kFar);
  Call(kFar + 0x80);
  // The later prolog moves the binding, though the first copy never ran its epilog.
  EXPECT_EQ(PPC_RsoRuntimeAddress(3, 0x80690080), kFar + 0x80);
}

TEST_F(ModuleBinding, ImmediatesAndBranchesComeFromMemory) {
  Link(kModules[0], kNear);
  Call(kNear + kProlog);
  const u32 site = 0x80690078 + 0x14;
  // Changed after binding, when the bytes are no longer compared; otherwise the last check here
  // would report a differing section.
  Memory::Write32(kNear + kProlog + 0x14, 0x38608000);
  // The low half is 0x8000. Kind 1 extends its sign to 0xFFFF8000, kind 3 moves it up to
  // 0x80000000, and kind 2 is refused for this instruction.
  EXPECT_EQ(PPC_RsoReadImmediate(1, site, 1), 0xFFFF8000u);
  EXPECT_EQ(PPC_RsoReadImmediate(1, site, 3), 0x80000000u);
  EXPECT_THROW(PPC_RsoReadImmediate(1, site, 2), std::runtime_error);
  // The word is now an addition and not a branch, so there is no import to follow.
  EXPECT_THROW(PPC_RsoImportCall(&context_, 1, site), std::runtime_error);
  Memory::Write32(kNear + kProlog + 0x14, 0x48000003);  // an absolute branch
  EXPECT_EQ(Failure(kNear + kProlog), "Invalid runtime RSO import branch");
}

}  // namespace
