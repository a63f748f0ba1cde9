/*
 * Writes a finished recording in two forms: WriteSamples lists times, threads and raw addresses,
 * and WriteFunctions counts the stacks into a table of functions for each thread. Both read the
 * flat stream through Walk, which relies on the layout that AddTick and AddStack append. Write
 * errors are not checked on the way; they stay in the stream until Finish reports them as the
 * result.
 */
#include "diagnostics/stack_profile_file.h"

#include <fmt/format.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <set>
#include <string>
#include <unordered_map>

#include "platform/host_stack.h"
#include "platform/processor_load.h"

namespace fs = std::filesystem;

namespace StackProfiler {
namespace {

// Writes the parts one after the other. The last write counts, too.
class TextFile {
 public:
  explicit TextFile(const fs::path& path) : file_(path, std::ios::binary) {}

  template <typename... Values>
  void Write(fmt::format_string<Values...> text, Values&&... values) {
    line_.clear();
    fmt::format_to(std::back_inserter(line_), text, std::forward<Values>(values)...);
    file_.write(line_.data(), static_cast<std::streamsize>(line_.size()));
  }
  std::error_code Finish() {
    // Cleared so that an old value is not taken for the cause. When an earlier write has failed
    // and closing sets no error number, EIO stands in.
    errno = 0;
    file_.close();
    if (file_) return {};
    return {errno != 0 ? errno : EIO, std::generic_category()};
  }

 private:
  std::ofstream file_;
  std::string line_;
};

// Calls tick(time) and stack(thread, frames) in the order of the samples.
template <typename Tick, typename Stack>
void Walk(const Recording& recording, Tick tick, Stack stack) {
  const std::span<const u64> stream = recording.stream;
  for (size_t i = 0; i < stream.size();) {
    // A tick takes two words, a stack two and its frames: in {kTick, 1000, 7, 2, a, b} the index
    // goes 0, 2, 6. Thread ids have 32 bits, so none can equal kTick, which has all 64 set.
    if (stream[i] == Recording::kTick) {
      tick(stream[i + 1]);
      i += 2;
    } else {
      const u64 count = stream[i + 1];
      stack(static_cast<u32>(stream[i]), stream.subspan(i + 2, count));
      i += 2 + count;
    }
  }
}

// From microseconds: 1500 gives 1.5.
f64 Milliseconds(u64 time) { return static_cast<f64>(time) * 0.001; }

void WriteModules(const Recording& recording, TextFile& file) {
  std::error_code error;
  const fs::path program = fs::read_symlink("/proc/self/exe", error);
  for (const platform::LoadedModule& module : recording.modules) {
    file.Write("module 0x{:x} 0x{:x} {}\n", module.base, module.size, module.path);
    // If the link could not be read, `program` is empty and no size is written.
    if (module.path != program) continue;
    const u64 size = fs::file_size(module.path, error);
    if (!error) file.Write("exe_size {} {}\n", size, module.path);
  }
}

// ---- The functions of one thread

struct Share {
  u64 own = 0;    // samples in the function itself
  u64 total = 0;  // also in what it called
};

class FunctionNames {
 public:
  explicit FunctionNames(const Recording& recording) : recording_(recording) {}

  // Empty when the module names only what others call.
  const std::string& Of(u64 address) {
    // Each address is looked up once; one without a name is remembered too, as an empty string.
    const auto [known, isNew] = names_.try_emplace(address);
    if (isNew) {
      const std::string name = platform::FunctionName(address);
      if (!name.empty()) known->second = name + "  [" + ModuleOf(address) + "]";
    }
    return known->second;
  }
  std::string ModuleOf(u64 address) const {
    const auto& modules = recording_.modules;
    // Unsigned: an address below the base wraps to a huge number, so one comparison checks both
    // ends.
    const auto module = std::ranges::find_if(
        modules, [&](const auto& each) { return address - each.base < each.size; });
    return module == modules.end() ? "made at run time" : fs::path(module->path).filename();
  }

 private:
  const Recording& recording_;
  std::unordered_map<u64, std::string> names_;
};

using Shares = std::map<std::string, Share>;

// What has no name counts for the function that called it.
void CountStack(std::span<const u64> frames, FunctionNames& names, Shares& shares) {
  std::set<std::string_view> seen;  // a recursion counts once
  for (size_t i = 0; i < frames.size(); ++i) {
    // A return address may already belong to the next function.
    const std::string& name = names.Of(i == 0 ? frames[i] : frames[i] - 1);
    if (name.empty()) continue;
    Share& share = shares[name];
    // Nothing seen yet means that this is the innermost function with a name, which gets the
    // sample as its own. The frames (nameless), B, A, B give B one own and one total, and A one
    // total.
    if (seen.empty()) ++share.own;
    // The views point into the map of `names`, whose strings stay in place while it grows.
    if (seen.insert(name).second) ++share.total;
  }
  // No frame had a name: the sample goes to the module of the innermost one. `total` stays 0, so
  // such a row shows 0.0% with calls. `frames` must not be empty.
  if (seen.empty()) ++shares["[" + names.ModuleOf(frames[0]) + "]"].own;
}

void WriteShares(const Shares& shares, u64 samples, TextFile& file) {
  constexpr size_t kListed = 60;
  std::vector<std::pair<std::string_view, Share>> sorted(shares.begin(), shares.end());
  // Own samples decide, then totals; what is equal in both stays in the map's order, by name.
  std::ranges::stable_sort(sorted, [](const auto& a, const auto& b) {
    return std::pair(a.second.own, a.second.total) > std::pair(b.second.own, b.second.total);
  });
  sorted.resize(std::min(sorted.size(), kListed));
  // `samples` must not be 0, which the caller checks. 3 samples of 200 give 1.5%.
  const f64 percent = 100 / static_cast<f64>(samples);
  file.Write("  itself  with calls\n");
  for (const auto& [name, share] : sorted) {
    file.Write("{:7.1f}%{:11.1f}%  {}\n", static_cast<f64>(share.own) * percent,
               static_cast<f64>(share.total) * percent, name);
  }
}

}  // namespace

// Appends one entry as Walk expects it: thread, count, frames. The count must match, since Walk
// finds the next entry by it.
void Recording::AddStack(u32 thread, std::span<const u64> frames) {
  stream.insert(stream.end(), {thread, frames.size()});
  stream.insert(stream.end(), frames.begin(), frames.end());
  ++samples;
}

std::error_code WriteSamples(const Recording& recording, const fs::path& path) {
  TextFile file(path);
  file.Write("# stack_profile v3\n");
  // Needs at least one thread in the recording; Start refuses an empty list.
  file.Write("tid {} seconds {:g} thread_cpu_ms {:g} samples {} failures {}\n",
             recording.threads.front(), recording.seconds, recording.firstThreadMs,
             recording.samples, recording.failures);
  file.Write("threads");
  for (const u32 thread : recording.threads) file.Write(" {}", thread);
  file.Write("\n");
  WriteModules(recording, file);
  for (const auto& [time, presents, discBytes, textureBytes, pipelines] : recording.counters) {
    file.Write("c {:g} {} {} {} {}\n", Milliseconds(time), presents, discBytes, textureBytes,
               pipelines);
  }
  Walk(
      recording, [&](u64 time) { file.Write("s {:g}\n", Milliseconds(time)); },
      [&](u32 thread, std::span<const u64> frames) {
        file.Write("t {}", thread);
        for (const u64 frame : frames) file.Write(" {:x}", frame);
        file.Write("\n");
      });
  return file.Finish();
}

std::error_code WriteFunctions(const Recording& recording, const fs::path& path) {
  FunctionNames names(recording);
  std::map<u32, std::pair<u64, Shares>> threads;
  Walk(
      recording, [](u64) {},
      [&](u32 thread, std::span<const u64> frames) {
        auto& [samples, shares] = threads[thread];
        ++samples;
        CountStack(frames, names, shares);
      });
  TextFile file(path);
  for (const u32 thread : recording.threads) {
    // A thread that was never sampled gets an empty entry here, so it is listed with 0 samples and
    // no table.
    const auto& [samples, shares] = threads[thread];
    file.Write("thread {} ({}): {} samples\n", thread, platform::ThreadName(thread), samples);
    if (samples != 0) WriteShares(shares, samples, file);
    file.Write("\n");
  }
  return file.Finish();
}

}  // namespace StackProfiler
