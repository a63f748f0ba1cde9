/*
 * Records the stacks of chosen threads about a thousand times a second, on a thread of its own,
 * then writes the two profile files. Start launches that thread, which checks the order, samples
 * in Record, saves, and leaves its outcome as the status text. Finish cuts the sampling short and
 * waits until the files are done. They share one ProfilerState: `running` admits one profile at a
 * time, `finishing` ends the sampling loop, and the mutex guards the status.
 */
#include "diagnostics/stack_profiler.h"

#include <fmt/chrono.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <mutex>
#include <thread>

#include "config/config_places.h"
#include "diagnostics/stack_profile_file.h"
#include "platform/language.h"
#include "platform/precise_sleep.h"
#include "platform/processor_load.h"
#include "platform/thread.h"

namespace fs = std::filesystem;

namespace StackProfiler {
namespace {

// The status in the player's language.
const char* InWords(const char* english, const char* spanish) {
  return platform::UserReads("es") ? spanish : english;
}

struct Order {
  std::vector<u32> threads;
  f64 seconds = 0;
  fs::path folder;
  // Called on the profiler's thread at every tick, so it must not be null.
  Counters (*readCounters)() = nullptr;
};

struct ProfilerState {
  std::atomic<bool> running{false};
  std::atomic<bool> finishing{false};
  // Set when both files are written; the next profile's thread sets it back.
  std::atomic<bool> savedLast{false};
  std::mutex mutex;
  std::string status = InWords("none recorded", "sin captura");  // under mutex
};
// Never destroyed: nobody waits for a profile when the program ends.
ProfilerState& State() {
  static ProfilerState& state = *new ProfilerState;
  return state;
}

void SetStatus(std::string status) {
  const std::lock_guard lock(State().mutex);
  State().status = std::move(status);
}

// One word for the sample's thread, one for its length, and some two dozen frames.
void ReserveStream(Recording& recording, const Order& order) {
  // Space is taken beforehand because growing would copy the whole stream in the middle of
  // sampling. 10 seconds of two threads reserve 10 * 1100 * 25 * 2 = 550'000 words, or 4.4 MB.
  constexpr f64 kTicksPerSecond = 1100, kWordsPerStack = 25;
  recording.stream.reserve(static_cast<size_t>(order.seconds * kTicksPerSecond * kWordsPerStack) *
                           order.threads.size());
}

void AddCounters(Recording& recording, u64 time, const Counters& counters) {
  // Skips the stored time and compares the values alone. A row is added when one of them changes,
  // so the last row holds until the next.
  const bool same =
      !recording.counters.empty() &&
      std::equal(counters.begin(), counters.end(), recording.counters.back().begin() + 1);
  if (same) return;
  recording.counters.push_back({time, counters[0], counters[1], counters[2], counters[3]});
}

void Record(Recording& recording, const Order& order) {
  constexpr s64 kTick = 1'000'000;
  platform::StackSampler sampler;
  recording.modules = sampler.Modules();
  ReserveStream(recording, order);
  const u32 first = order.threads.front();
  const s64 busyBefore = platform::ThreadProcessorNanos(first);
  const s64 start = platform::SteadyNanos();
  const s64 end = start + static_cast<s64>(order.seconds * 1e9);
  SetStatus(InWords("recording...", "grabando..."));
  // When the next tick is due. If the one due at 5 ms is reached at 9 ms, it runs at once and the
  // following one is due at 10 ms, not at 6.
  s64 next = start;
  // `finishing` is looked at once a tick, so a stop takes effect after the current round and its
  // sleep.
  for (s64 now = start; now < end && !State().finishing; now = platform::SteadyNanos()) {
    const u64 time = static_cast<u64>(now - start) / 1000;
    recording.AddTick(time);
    AddCounters(recording, time, order.readCounters());
    for (const u32 thread : order.threads) {
      const std::span<const u64> frames = sampler.Sample(thread);
      if (frames.empty()) {
        ++recording.failures;
      } else {
        recording.AddStack(thread, frames);
      }
    }
    // A late tick moves all that follow: several at once would say nothing new.
    next = std::max(next + kTick, platform::SteadyNanos());
    platform::SleepUntil(next);
  }
  // Measured and not taken from the order, because Finish may have ended the loop early.
  recording.seconds = static_cast<f64>(platform::SteadyNanos() - start) * 1e-9;
  const s64 busy = platform::ThreadProcessorNanos(first);
  // The second reading is negative when the thread has ended meanwhile; the time then becomes 0.
  recording.firstThreadMs = static_cast<f64>(std::max<s64>(busy - busyBefore, 0)) * 1e-6;
}

fs::path FileName(const fs::path& folder, std::string_view suffix) {
  const std::time_t now = std::time(nullptr);
  return folder / fmt::format("stack_profile_{:%Y%m%d_%H%M%S}{}", fmt::localtime(now), suffix);
}

// Returns the status.
std::string Run(const Order& order) {
  // A negative time means that the thread cannot be read. One such thread refuses the whole order
  // before anything is recorded.
  const auto runs = [](u32 thread) { return platform::ThreadProcessorNanos(thread) >= 0; };
  if (!std::ranges::all_of(order.threads, runs)) {
    return InWords("could not open the thread", "no se pudo abrir el hilo");
  }
  Recording recording;
  recording.threads = order.threads;
  Record(recording, order);

  std::error_code ignored;
  fs::create_directories(order.folder, ignored);
  const fs::path samples = FileName(order.folder, ".txt");
  const std::string path = RuntimeConfigFile::PathToUtf8(samples);
  // Made from the first name and not from the clock again, so both files carry the same time:
  // x.txt goes with x_functions.txt.
  const fs::path functions = fs::path(samples).replace_extension() += "_functions.txt";
  // An error code counts as true when it holds an error, so the second file is not tried after the
  // first has failed.
  if (WriteSamples(recording, samples) || WriteFunctions(recording, functions)) {
    fs::remove(samples, ignored);  // half of it would mislead
    fs::remove(functions, ignored);
    return InWords("could not write ", "no se pudo escribir ") + path;
  }
  State().savedLast = true;
  return fmt::format("{} {} -> {}", recording.samples, InWords("samples", "muestras"), path);
}

}  // namespace

bool Start(std::vector<u32> threads, f64 seconds, fs::path folder, Counters (*readCounters)()) {
  // The empty list is tested first, since the exchange would leave `running` set. Of two calls at
  // the same time, the exchange lets one through.
  if (threads.empty() || State().running.exchange(true)) return false;
  // Cleared before the thread exists: done inside it, this could wipe out a Finish that follows at
  // once.
  State().finishing = false;
  std::thread([order = Order{std::move(threads), seconds, std::move(folder), readCounters}] {
    platform::NameCurrentThread("Stack profiler");
    State().savedLast = false;
    // An exception that left the thread's function would end the whole program; here it becomes
    // the status.
    try {
      SetStatus(Run(order));
    } catch (const std::exception& error) {  // a long profile needs much memory
      SetStatus(error.what());
    }
    // Last of all, after the status is set, so that Finish wakes up to the final text.
    State().running = false;
    State().running.notify_all();
  }).detach();
  return true;
}

void Finish() {
  if (!State().running) return;
  State().finishing = true;
  // Sleeps while the value is true, which includes the writing of the files.
  State().running.wait(true);
  std::fprintf(stderr, "[runtime] stack profile: %s\n", Status().c_str());
}

bool IsRunning() { return State().running; }
bool SavedLast() { return State().savedLast; }

std::string Status() {
  const std::lock_guard lock(State().mutex);
  return State().status;
}

}  // namespace StackProfiler
