// What it costs to continue another line of execution on the same thread.
//
//   HostStackSwitch   the bare switch between host stacks, beside Boost.Context's own
//   FiberSwitch       the same with the C++ exception state
//   GuestThreadSwitch a transfer between two guest threads: the fiber, its registers and its mode
//   InterruptPoll     what translated code pays after nearly every call, with nothing pending
#include <benchmark/benchmark.h>

#include <boost/context/detail/fcontext.hpp>

#include "os/host_context.h"
#include "os/host_continuations.h"
#include "os_hooks.h"
#include "platform/context_switch.h"
#include "side_by_side.h"

namespace {

constexpr int kRoundTrips = 10'000;
constexpr int kSwitches = 2 * kRoundTrips;
constexpr u64 kStackSize = 64 * 1024;

platform::SuspendedStack s_main = nullptr;
platform::SuspendedStack s_other = nullptr;

void SwitchBackForEver(void*) {
  for (;;) platform::platform_switch_stack(&s_other, s_main);
}

void JumpBackForEver(boost::context::detail::transfer_t from) {
  for (;;) from = boost::context::detail::jump_fcontext(from.fctx, nullptr);
}

void HostStackSwitch(benchmark::State& state) {
  const platform::GuardedStack stack(kStackSize);
  const platform::GuardedStack boostStack(kStackSize);
  s_other = platform::PrepareStack(stack.Top(), SwitchBackForEver, nullptr);
  auto other = boost::context::detail::make_fcontext(boostStack.Top(), kStackSize, JumpBackForEver);
  MeasureSideBySide(
      state,
      [] {
        for (int i = 0; i < kRoundTrips; ++i) platform::platform_switch_stack(&s_main, s_other);
      },
      [&other] {
        for (int i = 0; i < kRoundTrips; ++i) {
          other = boost::context::detail::jump_fcontext(other, nullptr).fctx;
        }
      },
      kSwitches);
}
BENCHMARK(HostStackSwitch)->UseManualTime();

// An iteration goes there and back.
void ReportTimeOfOneSwitch(benchmark::State& state) {
  state.counters["one_switch"] =
      benchmark::Counter(2.0 * static_cast<double>(state.iterations()),
                         benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

HostContext::Fiber* s_scheduler = nullptr;

void FiberSwitch(benchmark::State& state) {
  HostContext::InitializeScheduler(&s_scheduler);
  HostContext::Fiber* other = HostContext::Create(
      kStackSize,
      [](void*) {
        for (;;) HostContext::Switch(s_scheduler);
      },
      nullptr);
  for (auto _ : state) HostContext::Switch(other);
  ReportTimeOfOneSwitch(state);
  HostContext::Destroy(other);
}
BENCHMARK(FiberSwitch);

void GuestThreadSwitch(benchmark::State& state) {
  HostContext::InitializeScheduler(&s_scheduler);
  CpuContext context{};
  KelvaneHostContinuations* set = nullptr;
  KelvaneHostContinuations continuations([&set](u32, CpuContext* own) {
    for (;;) set->Transfer(1, own);
  });
  set = &continuations;
  continuations.BindRoot(1, &context);
  for (auto _ : state) continuations.Transfer(2, &context);
  ReportTimeOfOneSwitch(state);
}
BENCHMARK(GuestThreadSwitch);

void InterruptPoll(benchmark::State& state) {
  CpuContext context{};
  context.msr = 0x8000;
  for (auto _ : state) OS_HLE_PollPendingKelvaneIpcInterrupt(&context, 0x80004000);
}
BENCHMARK(InterruptPoll);

}  // namespace
