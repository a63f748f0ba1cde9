// Profiles of threads whose work is known.
#include "diagnostics/stack_profiler.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <sstream>
#include <thread>

#include "platform/thread.h"
#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// Ends both worker loops. It is set only when the profile is done, so the threads live through the
// whole recording.
std::atomic<bool> g_stop;
std::atomic<u32> g_busyThread, g_sleepingThread;
// Being volatile, it makes each load and store count, so the compiler can't drop the loop of
// square roots.
volatile f64 g_sink = 1;

// Nearly all of the time goes here...
[[gnu::noinline]] void PlantedBusyFunction() {
  for (int i = 0; i < 20'000; ++i) g_sink = std::sqrt(g_sink + i);
}
// ...and some of it here, ten calls deep, with a frame that only its own register finds.
[[gnu::noinline]] void PlantedRecursion(int depth, size_t size) {
  // A size known only at run time keeps the frame from having a fixed layout. It grows by 16 per
  // call: from 32 at depth 10 to 192 at depth 0.
  auto* bytes = static_cast<volatile char*>(__builtin_alloca(size));
  bytes[0] = 1;
  if (depth > 0) {
    PlantedRecursion(depth - 1, size + 16);
  } else {
    PlantedBusyFunction();
  }
  // Work after the call keeps it from becoming a tail call, which would take this frame off the
  // stack.
  bytes[size - 1] = 1;
}

void Work() {
  g_busyThread = platform::CurrentThreadId();
  while (!g_stop) PlantedRecursion(10, 32);
}
void Sleep() {
  g_sleepingThread = platform::CurrentThreadId();
  while (!g_stop) std::this_thread::sleep_for(300ms);
}

StackProfiler::Counters CountNothing() { return {1, 2, 3, 4}; }

// The status is read only after the recording has ended, so it is the final message and not one
// about progress.
std::string WaitForStatus() {
  while (StackProfiler::IsRunning()) std::this_thread::sleep_for(5ms);
  return StackProfiler::Status();
}

struct Profile {
  std::string samples, functions;
};
// Sorts the files by name: the ending _functions.txt marks the table of functions, and whatever
// else lies there is taken as samples. With several files of a kind the last one read would win,
// so the folder should hold a single profile.
Profile ReadProfile(const fs::path& folder) {
  Profile profile;
  for (const auto& entry : fs::directory_iterator(folder)) {
    const bool names = entry.path().string().ends_with("_functions.txt");
    (names ? profile.functions : profile.samples) = ReadFile(entry.path());
  }
  return profile;
}

struct Shares {
  f64 own = 0, total = 0;  // percent
};
// Of the first thread in which the function was seen.
Shares SharesOf(const std::string& function, const std::string& text) {
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    if (line.find(function) == std::string::npos) continue;
    Shares shares;
    // Takes the sign between the two numbers: a line that begins with 83.1% 96.2% gives own 83.1
    // and total 96.2. A function that isn't found gives zeros, which fail the comparisons below.
    char percent;
    std::istringstream(line) >> shares.own >> percent >> shares.total;
    return shares;
  }
  return {};
}

size_t CountLines(const std::string& text, const std::string& start) {
  size_t count = 0;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) count += line.starts_with(start);
  return count;
}

TEST(StackProfiler, NamesTheFunctionsThatTakeTheTime) {
  // The status is translated, and the search for " samples -> " needs the English text.
  setenv("LC_ALL", "C", 1);
  const TemporaryFolder folder;
  std::thread busy(Work), sleeping(Sleep);
  while (g_busyThread == 0 || g_sleepingThread == 0) std::this_thread::yield();
  const std::vector<u32> threads{g_busyThread, g_sleepingThread};
  // An empty list of threads is refused. So is a second start while the first recording runs,
  // which is why that attempt comes after the successful one.
  EXPECT_FALSE(StackProfiler::Start({}, 1, folder.Path(), CountNothing));
  ASSERT_TRUE(StackProfiler::Start(threads, 1, folder / "profiles", CountNothing));
  EXPECT_FALSE(StackProfiler::Start(threads, 1, folder.Path(), CountNothing));
  const std::string status = WaitForStatus();
  g_stop = true;
  busy.join();
  sleeping.join();
  EXPECT_NE(status.find(" samples -> "), std::string::npos) << status;
  EXPECT_TRUE(StackProfiler::SavedLast());

  const Profile profile = ReadProfile(folder / "profiles");
  // The leaf is judged by its own time, its callers by their total, which includes what they call.
  EXPECT_GT(SharesOf("PlantedBusyFunction", profile.functions).own, 80) << profile.functions;
  for (const char* caller : {"PlantedRecursion", "Work()"}) {
    EXPECT_GT(SharesOf(caller, profile.functions).total, 95) << profile.functions;
  }
  // Shares are counted per thread: Work and Sleep can both exceed 95 percent, and a sleeping
  // thread is sampled too.
  EXPECT_GT(SharesOf("Sleep()", profile.functions).total, 95) << profile.functions;

  EXPECT_TRUE(profile.samples.starts_with("# stack_profile v3\ntid "));
  EXPECT_GT(CountLines(profile.samples, "s "), 100u);
  // CountNothing returns the same four values each time, so a counter line is written once and not
  // again with each sample.
  EXPECT_EQ(CountLines(profile.samples, "c "), 1u) << "they didn't change";
  EXPECT_EQ(CountLines(profile.samples, "exe_size "), 1u);
}

TEST(StackProfiler, TheEndOfTheProgramKeepsWhatIsRecorded) {
  const TemporaryFolder folder;
  const std::string before = StackProfiler::Status();
  // Ten minutes are far more than the test waits, so the samples can only come from Finish ending
  // the recording early.
  ASSERT_TRUE(
      StackProfiler::Start({platform::CurrentThreadId()}, 600, folder.Path(), CountNothing));
  while (StackProfiler::Status() == before) std::this_thread::sleep_for(1ms);
  std::this_thread::sleep_for(50ms);
  StackProfiler::Finish();
  EXPECT_FALSE(StackProfiler::IsRunning());
  EXPECT_GT(CountLines(ReadProfile(folder.Path()).samples, "s "), 1u) << StackProfiler::Status();
}

TEST(StackProfiler, RefusesAThreadThatIsNoneInThePlayersLanguage) {
  setenv("LC_ALL", "es_ES.UTF-8", 1);
  const TemporaryFolder folder;
  // Thread 1 is no thread of this process. Start still returns true, since the failure only shows
  // later in the status, and even the valid thread then leaves no file.
  ASSERT_TRUE(
      StackProfiler::Start({platform::CurrentThreadId(), 1}, 1, folder.Path(), CountNothing));
  EXPECT_EQ(WaitForStatus(), "no se pudo abrir el hilo");
  EXPECT_TRUE(fs::is_empty(folder.Path()));
}

}  // namespace
