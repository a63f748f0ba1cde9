/*
 * Polls a CPU sampler around a thread that spins, and feeds fixed driver texts to the parser of
 * graphics engine times. CPU figures are differences between polls, so the first poll yields none,
 * and neither does one that follows too early. A thread needs an earlier measurement of its own
 * before it is listed.
 */
#include "diagnostics/host_performance.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "platform/thread.h"

namespace {

using namespace std::chrono_literals;

TEST(HostPerformance, NamesTheBusiestThread) {
  HostPerformance::Sampler sampler;
  EXPECT_FALSE(sampler.Poll().cpuValid);
  std::atomic<bool> stop{false};
  std::atomic<u32> busy{0};
  std::thread late([&] {
    busy = platform::CurrentThreadId();
    while (!stop) {
    }
  });
  std::this_thread::sleep_for(300ms);
  EXPECT_FALSE(sampler.Poll().cpuValid) << "not before a second has passed";
  std::this_thread::sleep_for(800ms);
  // This is a reference into the sampler, so the later Poll renews what host shows.
  const HostPerformance::Snapshot& host = sampler.Poll();
  EXPECT_TRUE(host.cpuValid);
  EXPECT_GT(host.cpuCores, 0.05);
  // The percentage is of the whole machine: one busy core of eight is 12.5 percent, and 12.5 * 8 =
  // 100.
  EXPECT_NEAR(host.cpuPercent * host.processorCount, host.cpuCores * 100, 1e-6);
  const auto isLate = [&](const HostPerformance::Thread& thread) { return thread.id == busy; };
  EXPECT_TRUE(std::ranges::none_of(host.threads, isLate)) << "it has no measurement before";
  std::this_thread::sleep_for(1100ms);
  sampler.Poll();
  stop = true;
  late.join();
  ASSERT_FALSE(host.threads.empty());
  EXPECT_EQ(host.threads[0].id, busy);
  EXPECT_GT(host.threads[0].cpuPercent, 5);
  EXPECT_LT(host.threads[0].cpuPercent, 102);
}

TEST(HostPerformance, ReadsTheAccountsOfGraphicsDrivers) {
  std::vector<platform::GraphicsEngine> engines;
  EXPECT_EQ(platform::ReadGraphicsEngines("pos:\t0\nflags:\t02100002\n", engines), 0u);
  EXPECT_TRUE(engines.empty());
  const u64 client = platform::ReadGraphicsEngines(
      "drm-driver:\tamdgpu\ndrm-client-id:\t42\ndrm-memory-vram:\t100 KiB\n"
      "drm-engine-gfx:\t1500000 ns\ndrm-engine-capacity-gfx:\t2\ndrm-engine-compute:\t7 ns",
      engines);
  EXPECT_EQ(client, 42u);
  platform::ReadGraphicsEngines("drm-client-id: 43\ndrm-engine-gfx: 500 ns\n", engines);
  ASSERT_EQ(engines.size(), 2u);
  EXPECT_EQ(engines[0].name, "gfx");
  // Times of one engine add up over clients: 1,500,000 + 500.
  EXPECT_EQ(engines[0].busyNanos, 1'500'500u);
  EXPECT_EQ(engines[1].busyNanos, 7u);
}

}  // namespace
