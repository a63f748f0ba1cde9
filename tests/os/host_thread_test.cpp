// What the platform layer tells and does for threads.
#include <gtest/gtest.h>
#include <pthread.h>
#include <sched.h>

#include <thread>

#include "platform/precise_sleep.h"
#include "platform/thread.h"

namespace {

TEST(HostThread, LongNamesKeepTheirStart) {
  std::thread([] {
    // Linux keeps 15 characters and a terminating zero, so the name is cut after "(g". The thread
    // is a separate one so that the test's own keeps its name.
    platform::NameCurrentThread("Kelvane game (guest CPU)");
    char name[32];
    pthread_getname_np(pthread_self(), name, sizeof name);
    EXPECT_STREQ(name, "Kelvane game (g");
  }).join();
}

TEST(HostThread, CountsTheProcessorsItMayUse) {
  std::thread([] {
    const platform::ProcessorCounts all = platform::CountProcessors();
    EXPECT_GE(all.logical, all.physical);
    cpu_set_t set;
    sched_getaffinity(0, sizeof set, &set);
    // Processor 0 may be forbidden to this process, so the first permitted one is looked up. The
    // restriction ends with this thread.
    int first = 0;
    while (!CPU_ISSET(first, &set)) ++first;
    CPU_ZERO(&set);
    CPU_SET(first, &set);
    ASSERT_EQ(sched_setaffinity(0, sizeof set, &set), 0);
    EXPECT_EQ(platform::CountProcessors().logical, 1u);
    EXPECT_EQ(platform::CountProcessors().physical, 1u);
  }).join();
}

TEST(HostThread, SleepsNeverEndEarly) {
  // Covers a deadline that has passed, one that is now, and two to come. Of these, 0.3 ms is
  // shorter than the 0.5 ms passed to SleepThenSpinUntil, and 2 ms is longer.
  for (const s64 length : {s64{-5'000'000}, s64{0}, s64{300'000}, s64{2'000'000}}) {
    s64 deadline = platform::SteadyNanos() + length;
    platform::SleepUntil(deadline);
    EXPECT_GE(platform::SteadyNanos(), deadline);
    deadline = platform::SteadyNanos() + length;
    platform::SleepThenSpinUntil(deadline, 500'000);
    EXPECT_GE(platform::SteadyNanos(), deadline);
  }
}

}  // namespace
