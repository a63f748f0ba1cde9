/*
 * Measures the processor and graphics time this process has used, from kernel clocks and the text
 * files under /proc/self. ProcessThreads yields the numbers that ThreadProcessorNanos and
 * ThreadName take. GraphicsEngines walks the open descriptors and hands the text of those under
 * /dev/dri to ReadGraphicsEngines, which sums busy times by engine name. The times are running
 * totals, so a load is the difference between two readings.
 */
#include "platform/processor_load.h"

#include <time.h>

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>

namespace fs = std::filesystem;

namespace platform {
namespace {

s64 ReadClock(clockid_t clock) {
  timespec time;
  if (clock_gettime(clock, &time) != 0) return -1;
  return s64{time.tv_sec} * 1'000'000'000 + time.tv_nsec;
}

// Stops at the first character that isn't a digit, so "\t 1200 ns" gives 1200. Text without a
// leading number gives 0, because from_chars then leaves `number` alone.
u64 ReadNumber(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
  u64 number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

}  // namespace

s64 ProcessProcessorNanos() { return std::max<s64>(ReadClock(CLOCK_PROCESS_CPUTIME_ID), 0); }

s64 ThreadProcessorNanos(u32 thread) {
  // The kernel's number for the clock of any thread of this process.
  constexpr u32 kThreadClock = 6;
  // The shift comes before the "or": for thread 1, ~1 is 0xFFFFFFFE, shifted 0xFFFFFFF0, with the
  // 6 it is 0xFFFFFFF6. A thread that has ended gives -1, not 0.
  return ReadClock(static_cast<clockid_t>(~thread << 3 | kThreadClock));
}

std::vector<u32> ProcessThreads() {
  std::vector<u32> threads;
  std::error_code error;
  for (fs::directory_iterator entry("/proc/self/task", error), end; !error && entry != end;
       entry.increment(error)) {
    threads.push_back(static_cast<u32>(ReadNumber(entry->path().filename().string())));
  }
  return threads;
}

std::string ThreadName(u32 thread) {
  std::ifstream file("/proc/self/task/" + std::to_string(thread) + "/comm");
  std::string name;
  std::getline(file, name);
  return name;
}

u64 ReadGraphicsEngines(std::string_view description, std::vector<GraphicsEngine>& engines) {
  constexpr std::string_view kClient = "drm-client-id:", kEngine = "drm-engine-";
  u64 client = 0;
  while (!description.empty()) {
    const std::string_view line = description.substr(0, description.find('\n'));
    description.remove_prefix(std::min(line.size() + 1, description.size()));
    if (line.starts_with(kClient)) client = ReadNumber(line.substr(kClient.size()));
    const size_t colon = line.find(':');
    if (!line.starts_with(kEngine) || !line.ends_with(" ns") || colon == line.npos) continue;
    const std::string_view name = line.substr(kEngine.size(), colon - kEngine.size());
    const auto known =
        std::ranges::find_if(engines, [&](const auto& engine) { return engine.name == name; });
    GraphicsEngine& engine =
        known != engines.end() ? *known : engines.emplace_back(std::string(name));
    // "drm-engine-render: 500 ns" adds 500 to the engine "render", on top of what earlier
    // descriptions gave it.
    engine.busyNanos += ReadNumber(line.substr(colon + 1));
  }
  return client;
}

std::vector<GraphicsEngine> GraphicsEngines() {
  std::vector<GraphicsEngine> engines;
  std::set<u64> counted;
  std::error_code error;
  for (fs::directory_iterator entry("/proc/self/fd", error), end; !error && entry != end;
       entry.increment(error)) {
    std::error_code noLink;
    if (!fs::read_symlink(entry->path(), noLink).string().starts_with("/dev/dri/")) continue;
    std::ifstream file("/proc/self/fdinfo" / entry->path().filename());
    const std::string text{std::istreambuf_iterator<char>(file), {}};
    // Summed up in a copy, because the client's number is known only once the text is read.
    // Descriptors of one client report the same totals, so the copy is dropped if that client was
    // counted before.
    std::vector<GraphicsEngine> withThis = engines;
    if (counted.insert(ReadGraphicsEngines(text, withThis)).second) engines = std::move(withThis);
  }
  return engines;
}

}  // namespace platform
