/*
 * Reports a failure with two processes of the same program. The failing one fills g_facts, a fixed
 * block of plain data, and hands its bytes to a second start through RunOwnProgram; Finish takes
 * them there and puts them back into the globals that the ordinary report code reads. Prepare must
 * run before an error, since the folder, the process number and the way to the guest thread's
 * state come from it. The risky steps of Report go through Attempt, so a fault in one still lets
 * the next one run. Report writes the memory images itself when the second start fails or a copy
 * is missing.
 */
#include "postmortem/broken_process.h"

#include <execinfo.h>
#include <fcntl.h>
#include <setjmp.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <iostream>
#include <string>
#include <string_view>

#include "cpu_context_scope.h"
#include "diagnostics/fatal_report.h"
#include "guest_memory.h"
#include "platform/processor_load.h"
#include "platform/stack_sampling.h"
#include "platform/standard_streams.h"
#include "postmortem/crash_file.h"
#include "postmortem/guest_state_dump.h"
#include "postmortem/guest_threads.h"
#include "postmortem/host_trace.h"

namespace {

constexpr const char* kTask = "crash-report";
constexpr int kMostFrames = 64;
constexpr int kMostStacks = 6;

struct NativeStack {
  char thread[32];  // empty: the one that reports
  int frames;
  void* calls[kMostFrames];
};

struct Image {
  const char* suffix;
  u32 address;
  u32 size;
};
constexpr Image kImages[] = {{"", 0x80000000, 0x01800000}, {".mem2", 0x90000000, 0x08000000}};

// What the fresh program gets, byte for byte.
struct Facts {
  char crashFile[32];
  char popupReason[128];
  char details[4096];
  char folder[1024];  // of the run's log; empty: nothing can be written
  char entry[128];
  CpuContext guest;
  u32 executing;
  u32 threads[GuestThreads::kMostNoted];
  int process;
  int stackCount;
  NativeStack stacks[kMostStacks];
  int images[std::size(kImages)];  // open files in memory, inherited; -1: none
};
// Both sides treat the block as bytes, so a member that owns memory, such as std::string, would
// arrive as garbage.
static_assert(std::is_trivially_copyable_v<Facts>);
Facts g_facts{};

// The guest's own thread, whose thread-local state other threads may ask for.
CpuContext* const* g_guestContext = nullptr;
const u32* g_guestExecuting = nullptr;

// Never cleared: the first report wins, and a later call, from this or another thread, returns at
// once.
std::atomic<bool> g_reporting{false};
// Per thread, so that a fault elsewhere can't jump onto this stack. Constant initialisation keeps
// a fault handler from running set-up code on first use.
thread_local constinit sigjmp_buf* t_nextPart = nullptr;

// Cuts what doesn't fit and still ends with a zero: a 40-character name in a 32-byte field keeps
// its first 31.
template <size_t kSize>
void Copy(char (&target)[kSize], std::string_view text) {
  const size_t length = std::min(text.size(), kSize - 1);
  std::memcpy(target, text.data(), length);
  target[length] = 0;
}

// Text on its way to the crash file and the console, without a heap.
class Writer {
 public:
  explicit Writer(int file) : file_(file) {}
  ~Writer() { Flush(); }
  Writer& operator<<(std::string_view text) {
    for (const char character : text) {
      if (used_ == sizeof buffer_) Flush();
      buffer_[used_++] = character;
    }
    return *this;
  }
  // Eight hexadecimal digits, the highest first: for 0x80004A10 the shift by 28 picks 8 and the
  // shift by 0 picks 0. The array has no closing zero, hence the explicit length.
  Writer& operator<<(u32 value) {
    char digits[10] = {'0', 'x'};
    for (int i = 0; i < 8; ++i) digits[2 + i] = "0123456789ABCDEF"[value >> (28 - 4 * i) & 15];
    return *this << std::string_view(digits, sizeof digits);
  }

 private:
  void Flush() {
    if (file_ != -1) platform::WriteDescriptor(file_, buffer_, used_);
    platform::WriteDescriptor(platform::kStandardError, buffer_, used_);
    used_ = 0;
  }

  int file_;
  char buffer_[1024];
  size_t used_ = 0;
};

int OpenInLogFolder(const char* before, const char* name, const char* after) {
  if (g_facts.folder[0] == 0) return -1;
  // stpcpy checks no bounds. The 64 extra bytes are enough for the longest name made here: 7 for
  // /crash_, 31 for the name and 4 for .txt.
  char path[sizeof g_facts.folder + 64];
  char* end = path;
  for (const char* part : {static_cast<const char*>(g_facts.folder), before, name, after}) {
    end = stpcpy(end, part);
  }
  return open(path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644);
}

void WriteShortFile() {
  // Finish later writes a file of the same name and replaces this one; if it never gets there,
  // this one stays.
  const int file = OpenInLogFolder("/crash_", g_facts.crashFile, ".txt");
  {
    // In its own block, so that the destructor flushes the last bytes before the file is closed.
    Writer out(file);
    out << "[runtime] fatal log\n[runtime] reason: " << g_facts.crashFile
        << "\n[runtime] entry: " << (g_facts.entry[0] != 0 ? g_facts.entry : "<unknown>") << "\n";
    if (g_facts.details[0] != 0) out << "[runtime] details: " << g_facts.details << "\n";
    const CpuContext& cpu = g_facts.guest;
    out << "[runtime] guest pc=" << cpu.pc << " lr=" << cpu.lr << " ctr=" << cpu.ctr
        << " executing=" << g_facts.executing << "\n[runtime] guest registers:";
    for (const u32 value : cpu.gpr) out << " " << value;
    out << "\n";
  }
  if (file != -1) close(file);
}

void CaptureStack() {
  constexpr int kOwnFrames = 3;  // up to Report
  void* stack[kOwnFrames + kMostFrames];
  NativeStack& own = g_facts.stacks[0];
  // Asks for 67 frames and drops the innermost 3; a trace of only 2 gives 0 frames, not -1.
  own.frames = std::max(0, backtrace(stack, kOwnFrames + kMostFrames) - kOwnFrames);
  std::copy_n(stack + kOwnFrames, own.frames, own.calls);
  g_facts.stackCount = 1;
}

std::span<const u32> g_threadsToShow;

void SampleStacks() {
  platform::StackSampler sampler;
  for (const u32 thread :
       g_threadsToShow.first(std::min<size_t>(g_threadsToShow.size(), kMostStacks))) {
    // A busy machine may need some time to let the thread answer.
    constexpr int kAttempts = 100;
    std::span<const u64> calls;
    for (int i = 0; i < kAttempts && calls.empty(); ++i) calls = sampler.Sample(thread);
    NativeStack& stack = g_facts.stacks[g_facts.stackCount];
    Copy(stack.thread, std::to_string(thread) + " (" + platform::ThreadName(thread) + ")");
    stack.frames = static_cast<int>(std::min<size_t>(calls.size(), kMostFrames));
    for (int i = 0; i < stack.frames; ++i) stack.calls[i] = reinterpret_cast<void*>(calls[i]);
    // Counted once it is complete, so a fault on the way leaves out just this entry and those
    // after it.
    ++g_facts.stackCount;
  }
}

// Copies that the fresh program inherits. They cost no time on a slow disc, and the guest's other
// threads can't change them.
void CopyMemory() {
  for (size_t i = 0; i < std::size(kImages); ++i) {
    const auto& [suffix, address, size] = kImages[i];
    if (!Memory::Contains(address, size)) continue;
    // No close-on-exec flag: the number kept in g_facts.images must still name an open file in the
    // fresh program.
    const int file = memfd_create("guest-memory-image", 0);
    if (file == -1) continue;
    if (platform::WriteDescriptor(file, Memory::GetPointer(address, size), size)) {
      g_facts.images[i] = file;
    } else {
      // A partial copy counts as none: the entry stays -1, and Report has WriteImages do the work
      // from live memory.
      close(file);
    }
  }
}

void WriteImages() {
  for (const auto& [suffix, address, size] : kImages) {
    if (!Memory::Contains(address, size)) continue;
    const int file = OpenInLogFolder("/mem1.bin", suffix, "");
    if (file == -1) continue;
    constexpr u32 kPiece = 1 << 20;
    // Both sizes are whole multiples of the piece, 24 and 128 of them; another size could make the
    // last piece run past the range.
    for (u32 done = 0; done < size; done += kPiece) {
      if (!platform::WriteDescriptor(file, Memory::GetPointer(address + done, kPiece), kPiece))
        break;
      RuntimeCrash::StartReportTime();
    }
    close(file);
  }
}

bool ImagesAreCopied() {
  for (size_t i = 0; i < std::size(kImages); ++i) {
    if (g_facts.images[i] == -1 && Memory::Contains(kImages[i].address, kImages[i].size))
      return false;
  }
  return true;
}

// The part ends early when it faults.
void Attempt(void (*part)()) {
  sigjmp_buf next;
  // The 1 saves the signal mask as well. A jump out of a signal handler would otherwise leave that
  // signal blocked, and a fault in the next part would end the process.
  if (sigsetjmp(next, 1) == 0) {
    t_nextPart = &next;
    part();
  }
  // The buffer dies with this call, so the pointer must not outlive it.
  t_nextPart = nullptr;
}

// False: there are none.
bool LoadImages() {
  bool any = false;
  for (size_t i = 0; i < std::size(kImages); ++i) {
    const int file = g_facts.images[i];
    if (file == -1) continue;
    any = true;
    u8* const memory = Memory::GetPointer(kImages[i].address, kImages[i].size);
    u64 done = 0;
    // The first count only opens the loop. An error becomes 0 and ends it, before a -1 could spoil
    // the unsigned sum. Each read names its offset, because writing has left the file's own
    // position at the end.
    for (s64 count = 1; count > 0 && done < kImages[i].size; done += static_cast<u64>(count)) {
      count = std::max<s64>(
          0, pread(file, memory + done, kImages[i].size - done, static_cast<off_t>(done)));
    }
    close(file);
  }
  return any;
}

std::string DescribeStacks() {
  std::string text;
  for (int i = 0; i < g_facts.stackCount; ++i) {
    const NativeStack& stack = g_facts.stacks[i];
    if (stack.thread[0] != 0) text += "[runtime] thread " + std::string(stack.thread) + ":\n";
    text += FormatHostStackTraceOf(g_facts.process, stack.calls, stack.frames);
  }
  return text;
}

}  // namespace

void BrokenProcess::Prepare() {
  Copy(g_facts.folder, RuntimeCrash::RunLogDirectory().native());
  g_facts.process = getpid();
  // Addresses, not values: they lead to this thread's variables as they are at the time of the
  // report, whichever thread makes it.
  g_guestContext = &g_currentCpuContext;
  g_guestExecuting = &RecompMod::g_currentTranslatedExecutionAddress;
}

void BrokenProcess::Report(const Error& error) noexcept {
  if (g_reporting.exchange(true)) return;
  Copy(g_facts.crashFile, error.crashFile);
  Copy(g_facts.popupReason, error.popupReason ? error.popupReason : "");
  Copy(g_facts.details, error.details);
  Copy(g_facts.entry, g_lastEntryLabel);
  const CpuContext* guest = SystemBridge::ContextToReport();
  if (!guest && g_guestContext) guest = *g_guestContext;
  g_facts.guest = guest ? *guest : g_persistentCpu;
  g_facts.executing = RecompMod::g_currentTranslatedExecutionAddress;
  if (g_facts.executing == 0 && g_guestExecuting) g_facts.executing = *g_guestExecuting;
  GuestThreads::CopyNoted(g_facts.threads);
  // Must come before CopyMemory: the block starts as zeros, and 0 is a valid file number that
  // Finish would read from.
  std::ranges::fill(g_facts.images, -1);
  g_threadsToShow = error.threads;

  Attempt(WriteShortFile);
  Attempt(CopyMemory);
  Attempt(error.threads.empty() ? CaptureStack : SampleStacks);
  RuntimeCrash::StopReportTime();  // the fresh program has its own
  const int code = platform::RunOwnProgram(kTask, &g_facts, sizeof g_facts);
  RuntimeCrash::StartReportTime();
  if (code != 0 || !ImagesAreCopied()) Attempt(WriteImages);
  if (code == 0) return;
  Writer(-1) << "[runtime] the report has no names and no popup: the program could not be started "
                "once more. It lies in "
             << g_facts.folder << "\n";
  // Perhaps this process is well enough. If not, the report's time ends it.
  if (code == -1 && error.popupReason) ShowRuntimeFatalPopup(g_facts.popupReason, g_facts.details);
}

void BrokenProcess::SkipFailedPart() noexcept {
  if (t_nextPart) siglongjmp(*t_nextPart, 1);
}

bool BrokenProcess::Finish(const platform::OwnTask& task) {
  if (task.name != kTask || task.data.size() != sizeof(Facts)) return false;
  std::memcpy(&g_facts, task.data.data(), sizeof g_facts);
  RuntimeCrash::ClaimFatalReport();
  RuntimeCrash::AdoptRunLogDirectory(g_facts.folder);
  Memory::Init(Memory::Config::WiiDefaults());
  const bool hasMemory = LoadImages();
  // Without a label, WriteMemoryImages below would write nothing.
  g_lastEntryLabel = g_facts.entry;
  RecompMod::g_currentTranslatedExecutionAddress = g_facts.executing;
  for (const u32 thread : g_facts.threads) GuestThreads::Note(thread);
  const std::string stacks = DescribeStacks();
  RuntimeCrash::WriteCrashFile({.reason = g_facts.crashFile,
                                .details = g_facts.details,
                                .guest = &g_facts.guest,
                                .hostStack = stacks});
  SystemBridge::DumpCpuState(&g_facts.guest);
  std::cerr << stacks << std::flush;
  if (hasMemory) RuntimeCrash::WriteMemoryImages(g_facts.crashFile);
  std::cerr << "[runtime] crash artifacts written to " << g_facts.folder << std::endl;
  if (g_facts.popupReason[0] != 0) ShowRuntimeFatalPopup(g_facts.popupReason, g_facts.details);
  return true;
}
