/*
 * Checks how a guest address becomes a host call: which function runs, which registers come back
 * unchanged, and which context, executing address and floating-point mode hold during and after
 * it. Four small targets note what they see in s_seen and then spoil the registers, so that a
 * restored value differs from a leftover. They are registered before main. The death tests call
 * them before the registry is finalized, the GuestDispatch fixture afterwards, and DispatchStub
 * reaches them through targets named at compile time.
 */
#include "guest_dispatch.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "calls/game_graphics_options.h"

namespace {

constexpr u32 kPlain = 0x80004000;
constexpr u32 kSavesFloats = 0x80004800;  // 0x800 beyond kPlain: the same memo slot
constexpr u32 kThrows = 0x80004804;
constexpr u32 kNativeFunction = 0x80004808;
// On the same page as the registered targets, but without an entry of its own.
constexpr u32 kUnknown = 0x80004810;
// Bit i stands for fpr[i], so this covers registers 30 and 31.
constexpr u32 kFloatMask = 0xC0000000;

// State as the target sees it. It has to be noted inside the call, because the dispatcher puts the
// globals back before the caller can look.
struct Observation {
  CpuContext* context;
  CpuContext* current;
  u32 executing;
  bool flushing;
};
Observation s_seen;

// Overwrites registers 14 to 31 of both kinds with 99. A context that began with zeros then shows
// 0 where the dispatcher restored a register and 99 where it did not; gpr[3] tells which target
// ran.
void Observe(CpuContext* context, u32 result) {
  s_seen = {context, g_currentCpuContext, RecompMod::g_currentTranslatedExecutionAddress,
            (_mm_getcsr() & kMxcsrFlushBits) != 0};
  for (u32 i = 14; i < 32; ++i) context->gpr[i] = context->fpr[i] = 99;
  context->gpr[3] = result;
}
void Plain(CpuContext* context) { Observe(context, 1); }
void SavesFloats(CpuContext* context) { Observe(context, 2); }
void Throws(CpuContext* context) {
  Observe(context, 3);
  throw std::runtime_error("guest fault");
}
void Native(CpuContext* context) { Observe(context, 4); }

constexpr BulkTranslatedFunctionRecord kFunctions[] = {
    {kPlain, "plain", Plain, kBaseTranslated, 1, 0, 0, 0, 0},
    {kSavesFloats, "floats", SavesFloats, kBaseTranslated, 0, kFloatMask, 0, 0, 0},
    {kThrows, "throws", Throws, kBaseTranslated, 0, kFloatMask, 0, 0, 0},
    {kNativeFunction, nullptr, Native, kNative, 1, 0, 0, 0, 0},
};
constexpr RawDispatchRecord kEntries[] = {{kPlain, Plain, 0, 0},
                                          {kSavesFloats, SavesFloats, kFloatMask, 0},
                                          {kThrows, Throws, kFloatMask, 0}};
constexpr StaticIndirectDispatchPage kPages[] = {{0, 3}};
struct Segments {
  StaticIndirectDispatchSegment all[256]{};
  // The top byte of an address picks the segment and the next twelve bits the page: 0x80004804
  // gives 0x80 and 4.
  constexpr Segments() { all[0x80] = {kPages, 4, 1}; }
};
constexpr Segments kSegments;
constexpr StaticIndirectDispatchTable kTable = {"base", kSegments.all, kEntries, 3};

// As the generated program does it: before main, whatever has been initialised by then.
const bool s_registered = [] {
  RegisterBulkTranslatedFunctions(kFunctions, 4);
  RegisterStaticIndirectDispatchTable(&kTable);
  return true;
}();

struct Call {
  const char* name;
  void (*run)(u32 address, CpuContext* context);
};
constexpr Call kCalls[] = {{"call", InvokeIndirectCpu}, {"jump", InvokeIndirectJump}};

struct Expectation {
  u32 address;
  u32 result;
  bool keepsGprs;
  u32 keptFprs;
};
// The native function is the one whose general registers must come back. It is absent from
// kEntries, so it is found through the registered functions alone.
constexpr Expectation kExpectations[] = {
    {kPlain, 1, false, 0}, {kSavesFloats, 2, false, kFloatMask}, {kNativeFunction, 4, true, 0}};

void ExpectCallsWork() {
  // Twice, so that remembered answers are used; the first two addresses displace each other.
  for (int round = 0; round < 2; ++round) {
    for (const Call& call : kCalls) {
      for (const Expectation& expected : kExpectations) {
        SCOPED_TRACE(testing::Message() << call.name << std::hex << " 0x" << expected.address);
        CpuContext context{};
        call.run(expected.address, &context);
        EXPECT_EQ(context.gpr[3], expected.result);
        EXPECT_EQ(s_seen.executing, expected.address);
        EXPECT_EQ(s_seen.current, &context);
        for (u32 i = 14; i < 32; ++i) {
          EXPECT_EQ(context.gpr[i], expected.keepsGprs ? 0u : 99u) << i;
          // With 0xC0000000, i = 31 gives 1 and expects the restored 0, while i = 29 gives 0 and
          // expects 99.
          EXPECT_EQ(context.fpr[i], (expected.keptFprs >> i) & 1 ? 0u : 99u) << i;
        }
      }
    }
  }
  // No context was current before the calls, so none may remain afterwards.
  EXPECT_EQ(g_currentCpuContext, nullptr);
  EXPECT_EQ(RecompMod::g_currentTranslatedExecutionAddress, 0u);
}

// GoogleTest runs suites whose names end in DeathTest first. The name therefore puts this test
// ahead of the fixture below, whose setup finalizes the registry.
TEST(GuestDispatchDeathTest, WorksBeforeTheRegistryIsFrozen) {
  ASSERT_FALSE(TranslatedFunctionRegistry::LookupPublished());
  ExpectCallsWork();
}

class GuestDispatch : public testing::Test {
 protected:
  static void SetUpTestSuite() { TranslatedFunctionRegistry::Finalize(); }
};

TEST_F(GuestDispatch, RunsTargetsUnderTheCallProtocol) { ExpectCallsWork(); }

// The callee asks for flushing and the caller does not, so the host mode has to change on entry
// and change back on both ways out, the normal return and the exception.
TEST_F(GuestDispatch, SwitchesContextAndModeForTheCallAlsoWhenItThrows) {
  CpuContext caller{}, callee{};
  callee.fpscr = kFpscrNi;
  const CpuContextScope scope(&caller);
  InvokeIndirectCpu(kPlain, &callee);
  EXPECT_TRUE(s_seen.flushing);
  EXPECT_THROW(InvokeIndirectCpu(kThrows, &callee), std::runtime_error);
  EXPECT_TRUE(s_seen.flushing);
  EXPECT_EQ(callee.fpr[31], 99u) << "what the earlier call left";
  EXPECT_EQ(g_currentCpuContext, &caller);
  EXPECT_EQ(_mm_getcsr() & kMxcsrFlushBits, 0u);
  EXPECT_EQ(RecompMod::g_currentTranslatedExecutionAddress, 0u);

  // The caller still holds zeros, so here a restored register can be told from a spoilt one: 31 is
  // in the mask and returns to 0, 29 is not and keeps 99.
  EXPECT_THROW(InvokeIndirectCpu(kThrows, &caller), std::runtime_error);
  EXPECT_EQ(caller.fpr[31], 0u);
  EXPECT_EQ(caller.fpr[29], 99u);
}

TEST_F(GuestDispatch, NullMeansThePersistentContext) {
  CpuContext caller{};
  const CpuContextScope scope(&caller);
  InvokeIndirectCpu(kPlain, nullptr);
  EXPECT_EQ(s_seen.context, GetPersistentCpuContext());
  InvokeDirectCpu(kNativeFunction, nullptr);
  EXPECT_EQ(s_seen.context, GetPersistentCpuContext());
  EXPECT_EQ(g_currentCpuContext, &caller);
  // The persistent context is shared by the process and now holds the 99s of the targets; clearing
  // it keeps them out of later tests.
  g_persistentCpu = {};
}

// The second pass can use the remembered target. The float mask has to be remembered with it, or
// fpr[31] would come back as 99.
TEST_F(GuestDispatch, DirectCallsRememberTheirTarget) {
  for (int i = 0; i < 2; ++i) {
    CpuContext context{};
    InvokeDirectCpu(kSavesFloats, &context);
    EXPECT_EQ(context.gpr[3], 2u);
    EXPECT_EQ(context.fpr[31], 0u);
  }
}

TEST_F(GuestDispatch, RecordsWithoutAFunctionAreNotRun) {
  CpuContext context{};
  // The last field asks for the general registers to be preserved: Plain writes 99 to gpr[31], yet
  // 0 is expected after the call.
  const RawDispatchRecord empty{kPlain, nullptr, 0, 0}, preserving{kPlain, Plain, 0, 1};
  EXPECT_FALSE(TryDispatchRawCpuTarget(nullptr, &context));
  EXPECT_FALSE(TryDispatchRawCpuTarget(&empty, &context));
  EXPECT_TRUE(TryDispatchRawCpuTarget(&preserving, &context));
  EXPECT_EQ(context.gpr[31], 0u);
}

// Each call dies in a child process, so the context here stays as it was. The space after 0x0 in
// the second pattern keeps it from matching a longer address.
TEST(GuestDispatchDeathTest, MissingTargetsEndTheProcess) {
  CpuContext context{};
  context.lr = 0x80001234;
  EXPECT_EXIT(InvokeIndirectCpu(kUnknown, &context), testing::ExitedWithCode(1), "0x80004810");
  EXPECT_EXIT(InvokeIndirectCpu(0, &context), testing::ExitedWithCode(1), "target 0x0 ");
  EXPECT_EXIT(InvokeDirectCpu(kUnknown, &context), testing::ExitedWithCode(1), "0x80004810");
  EXPECT_EXIT(InvokeIndirectJump(kUnknown, &context), testing::ExitedWithCode(1),
              "InvokeIndirectJump: target 0x80004810 is not a registered function");
}

TEST(PathMaskFilter, TakesOutDisabledPaths) {
  // Bit 0x20 is taken out before anything is disabled here. Disabling 0x10 as well turns 0x5F into
  // 0x4F.
  EXPECT_EQ(FilterScnRendererPathMaskOption(0x7F), 0x5Fu);
  RuntimeGameGraphicsOptions::DisabledPostProcessingPathsState() = 0x10;
  EXPECT_EQ(FilterScnRendererPathMaskOption(0x7F), 0x4Fu);
  RuntimeGameGraphicsOptions::DisabledPostProcessingPathsState() = 0;
}

}  // namespace

// A specialization belongs to the namespace of its template, so the unnamed namespace is closed
// around these two. They must also come before the first use that would instantiate them.
template <>
struct KnownTranslatedCpuTarget<kSavesFloats> {
  static constexpr TranslatedFunction kFunction = SavesFloats;
  static constexpr u32 kFprSaveMask = kFloatMask;
};
template <>
struct KnownTranslatedCpuTarget<kThrows> {
  static constexpr TranslatedFunction kFunction = Throws;
  // Differs on purpose from the mask registered for the same address, and has gaps at 19, 22 and
  // 25 to 28. The loop in the test below thus shows that this mask is applied, register by
  // register.
  static constexpr u32 kFprSaveMask = 0xE1B7C000;
};

namespace {

TEST(DispatchStub, PreservesFloatsAndSwitchesOnlyWhenNeeded) {
  CpuContext caller{}, other{};
  const CpuContextScope scope(&caller);
  const TranslatedExecutionScope executing(0x80001000);

  // The caller is already current and needs no other mode, so the executing address stays that of
  // the caller. Only the floats are saved.
  DispatchKnownTranslatedCpuTargetStatic<kSavesFloats>(&caller);
  EXPECT_EQ(s_seen.executing, 0x80001000u);
  EXPECT_EQ(caller.fpr[30], 0u);
  EXPECT_EQ(caller.fpr[29], 99u);

  other.fpscr = kFpscrNi;
  // Another context and another mode force the full switch, and the exception must undo it.
  EXPECT_THROW(DispatchKnownTranslatedCpuTargetStatic<kThrows>(&other), std::runtime_error);
  EXPECT_EQ(s_seen.executing, kThrows);
  EXPECT_EQ(s_seen.current, &other);
  EXPECT_TRUE(s_seen.flushing);
  for (u32 i = 14; i < 32; ++i) EXPECT_EQ(other.fpr[i], (0xE1B7C000 >> i) & 1 ? 0u : 99u) << i;
  EXPECT_EQ(g_currentCpuContext, &caller);
  EXPECT_EQ(RecompMod::g_currentTranslatedExecutionAddress, 0x80001000u);

  BranchToKnownTranslatedCpuTarget<kSavesFloats>(nullptr);
  EXPECT_EQ(s_seen.context, GetPersistentCpuContext());
  g_persistentCpu = {};
}

}  // namespace
