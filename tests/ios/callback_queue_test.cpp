/*
 * Queues callbacks, drains them in batches and checks, through what Callback notes in g_seen, that
 * they run in turn and leave the caller's registers as they were.
 */
#include <gtest/gtest.h>

#include "cpu_context_scope.h"
#include "guest_memory.h"
#include "ios/guest_completions.h"
#include "translated_function_registry.h"

namespace {

constexpr u32 kCallback = 0x80010000;
constexpr u32 kMissing = 0x80010004;

struct Seen {
  int calls = 0;
  u32 result = 0, argument = 0;
  bool drainedInside = false;
} g_seen;

void Callback(CpuContext* context) {
  ++g_seen.calls;
  g_seen.result = context->gpr[3];
  g_seen.argument = context->gpr[4];
  context->gpr[5] = 99;
  // A drain from inside a callback has to do nothing, or callbacks would nest. A single one that
  // did something stays noted.
  g_seen.drainedInside |= NandProcessPendingCallbacks(context, 1);
}

TEST(CallbackQueue, RunsTheCallbacksInTurn) {
  TranslatedFunctionInfo info;
  info.guestAddress = kCallback;
  info.invoke = info.hostEntry = Callback;
  TranslatedFunctionRegistry::Register(info);
  CpuContext context{};

  NandQueueIosCallback(0, 1, 1);
  EXPECT_FALSE(NandProcessPendingCallbacks(&context, 8));
  // Nobody has registered this address, yet it takes a place in the first batch: 1 + 63 make 64,
  // and 99 - 63 = 36 are left for the second.
  NandQueueIosCallback(kMissing, 0, 0);
  for (u32 i = 1; i < 100; ++i) NandQueueIosCallback(kCallback, -static_cast<s32>(i), i);
  EXPECT_FALSE(NandProcessPendingCallbacks(&context, 0));
  EXPECT_TRUE(NandProcessPendingCallbacks(&context, 8));
  EXPECT_EQ(g_seen.calls, 63);  // 64 with the one that nobody knows
  EXPECT_EQ(g_seen.result, 0u - 63);
  EXPECT_EQ(g_seen.argument, 63u);
  // Callback sets gpr[5] to 99, so the zeros here show that the registers were put back.
  EXPECT_EQ(context.gpr[3] | context.gpr[4] | context.gpr[5], 0u);
  EXPECT_TRUE(NandProcessPendingCallbacks(&context, 8));
  EXPECT_FALSE(NandProcessPendingCallbacks(&context, 8));
  EXPECT_EQ(g_seen.calls, 99);
  EXPECT_FALSE(g_seen.drainedInside);
}

}  // namespace
