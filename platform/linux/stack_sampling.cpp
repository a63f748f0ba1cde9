/*
 * Takes the call stack of another thread of this process. Sample sends the thread a signal, its
 * handler CopyThisThread saves registers and the top of the stack in the Capture, and
 * WaitForAnswer waits for that. Sample then steps from frame to frame through the copy with the
 * call frame tables of the loaded modules. If a thread still sleeps where it was last seen, its
 * SleepWatch returns the earlier frames and no signal is sent. There is one Capture for the whole
 * process, so calls of Sample must not overlap.
 */
#include "platform/stack_sampling.h"

#include <dlfcn.h>
#include <elf.h>
#include <fcntl.h>
#include <immintrin.h>
#include <link.h>
#include <semaphore.h>
#include <signal.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <map>
#include <utility>
#include <vector>

#include "platform/linux/call_frames.h"
#include "platform/precise_sleep.h"
#include "platform/standard_streams.h"

namespace platform {
namespace {

// The deepest frames of a very deep stack are left out for it.
constexpr u64 kCopiedStack = 32 * 1024;

// What the interrupted thread fills in.
struct Capture {
  // Sample goes from Idle to Asked. From there either the handler moves on to Copying or the
  // waiting side goes back to Idle. Both try it with a compare-and-exchange, so just one succeeds,
  // and a handler that comes too late doesn't touch the data.
  enum Progress : int { Idle, Asked, Copying };
  std::atomic<int> progress{Idle};
  std::atomic<u32> thread{0};  // the one asked
  // A semaphore, because sem_post may be called in a signal handler; a mutex or condition variable
  // may not.
  sem_t done;
  FrameRegisters registers;
  u64 stackSize = 0;  // 0: can't be read
  u8 stack[kCopiedStack];

  Capture() { sem_init(&done, 0, 0); }
};
// Lives on: a signal may arrive later than anybody waits for it.
Capture& TheCapture() {
  static Capture& capture = *new Capture;
  return capture;
}

FrameRegisters RegistersOf(const ucontext_t& context) {
  // The position in this list is the register's DWARF number on x86-64, hence RDX before RCX. RSP
  // comes to 7 and RIP to 16.
  constexpr int kOrder[] = {REG_RAX, REG_RDX, REG_RCX, REG_RBX, REG_RSI, REG_RDI,
                            REG_RBP, REG_RSP, REG_R8,  REG_R9,  REG_R10, REG_R11,
                            REG_R12, REG_R13, REG_R14, REG_R15, REG_RIP};
  FrameRegisters registers;
  for (u32 i = 0; i < std::size(kOrder); ++i) {
    registers[i] = static_cast<u64>(context.uc_mcontext.gregs[kOrder[i]]);
  }
  return registers;
}

// On the thread that is sampled. Where its stack ends nobody knows: the system reads up to there.
void CopyThisThread(int, siginfo_t*, void* context) {
  Capture& capture = TheCapture();
  // The interrupted code may be just about to read errno, and the calls below can change it.
  const int savedErrno = errno;
  int asked = Capture::Asked;
  if (capture.thread == static_cast<u32>(syscall(SYS_gettid)) &&
      capture.progress.compare_exchange_strong(asked, Capture::Copying)) {
    capture.registers = RegistersOf(*static_cast<const ucontext_t*>(context));
    const iovec to{capture.stack, kCopiedStack};
    const iovec from{reinterpret_cast<void*>(capture.registers[FrameRegisters::kStackPointer]),
                     kCopiedStack};
    // Reading past the stack's end shows in this call's result, where a plain copy would crash the
    // sampled thread.
    const ssize_t size = process_vm_readv(getpid(), &to, 1, &from, 1, 0);
    capture.stackSize = size > 0 ? static_cast<u64>(size) : 0;
    // Comes last: once it is posted, the waiting thread reads everything written above.
    sem_post(&capture.done);
  }
  errno = savedErrno;
}

// A function, since the C library settles SIGRTMIN at run time.
int SampleSignal() { return SIGRTMIN + 4; }

// Has no time limit, so it may be called only once the handler has started copying and is sure to
// post.
void WaitForCopy(sem_t& done) {
  while (sem_wait(&done) != 0) {
  }
}

// False: the thread hasn't answered in time, and now it won't.
bool SleepUntilAnswer(Capture& capture) {
  constexpr long kPatience = 5'000'000, kSecond = 1'000'000'000;
  timespec until;
  clock_gettime(CLOCK_MONOTONIC, &until);
  until.tv_nsec += kPatience;
  // The system refuses a nanosecond part of a whole second or more: 998'000'000 + 5'000'000
  // becomes 3'000'000 and one more second.
  if (until.tv_nsec >= kSecond) {
    until.tv_nsec -= kSecond;
    ++until.tv_sec;
  }
  while (sem_clockwait(&capture.done, CLOCK_MONOTONIC, &until) != 0) {
    if (errno == EINTR) continue;
    int asked = Capture::Asked;
    // Takes the request back. If that fails, the handler is already copying and its post has to be
    // used up here, or it would answer the next request before there is a new copy.
    if (capture.progress.compare_exchange_strong(asked, Capture::Idle)) return false;
    WaitForCopy(capture.done);
    break;
  }
  return true;
}

bool WaitForAnswer(Capture& capture) {
  // Waking a sleeper would cost the sampled thread more than all the rest.
  constexpr s64 kAwake = 100'000;
  const s64 sleepAt = SteadyNanos() + kAwake;
  while (sem_trywait(&capture.done) != 0) {
    if (SteadyNanos() >= sleepAt) return SleepUntilAnswer(capture);
    _mm_pause();
  }
  return true;
}

struct ModuleCloser {
  void operator()(void* module) const { dlclose(module); }
};

struct Module : LoadedModule {
  CallFrameTable frames{nullptr};
  // Holds a reference to the library, so that the memory `frames` points into stays mapped. Empty
  // for the program itself.
  std::unique_ptr<void, ModuleCloser> kept;
};

Module Describe(const dl_phdr_info& info) {
  Module module;
  u64 begin = ~u64{0}, end = 0;
  for (u32 i = 0; i < info.dlpi_phnum; ++i) {
    const ElfW(Phdr)& part = info.dlpi_phdr[i];
    const u64 address = info.dlpi_addr + part.p_vaddr;
    if (part.p_type == PT_GNU_EH_FRAME) {
      module.frames = CallFrameTable(reinterpret_cast<const u8*>(address));
    }
    if (part.p_type != PT_LOAD) continue;
    // Rounds down to the start of the page: 0x401E10 with an alignment of 0x1000 gives 0x401000.
    begin = std::min(begin, address & ~(part.p_align - 1));
    end = std::max(end, address + part.p_memsz);
  }
  module.base = begin;
  module.size = end - begin;
  module.path = info.dlpi_name;
  return module;
}

// Where a thread sleeps. A sleeping thread isn't woken to hear the same once more.
class SleepWatch {
 public:
  explicit SleepWatch(u32 thread) {
    const std::string path = "/proc/self/task/" + std::to_string(thread) + "/syscall";
    // Stays open, so that each later look costs a single pread from offset 0.
    descriptor_ = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  }
  ~SleepWatch() { CloseDescriptor(descriptor_); }
  SleepWatch(const SleepWatch&) = delete;
  SleepWatch& operator=(const SleepWatch&) = delete;

  // Keeps up to 1024 bytes from the stack pointer upwards, by which FramesIfStillThere recognizes
  // the same call.
  void Note(const Capture& capture, std::span<const u64> frames) {
    stackPointer_ = capture.registers[FrameRegisters::kStackPointer];
    instruction_ = capture.registers[FrameRegisters::kInstruction];
    newestSize_ = std::min<u64>(capture.stackSize, sizeof newest_);
    std::memcpy(newest_, capture.stack, newestSize_);
    frames_.assign(frames.begin(), frames.end());
  }
  // Empty: it runs, or sleeps elsewhere.
  std::span<const u64> FramesIfStillThere() const {
    if (frames_.empty() || !SleepsThere()) return {};
    // Another caller may have come to the same place.
    u8 now[sizeof newest_];
    const iovec to{now, newestSize_}, from{reinterpret_cast<void*>(stackPointer_), newestSize_};
    const ssize_t size = process_vm_readv(getpid(), &to, 1, &from, 1, 0);
    const bool same =
        size == static_cast<ssize_t>(newestSize_) && std::memcmp(now, newest_, newestSize_) == 0;
    return same ? std::span<const u64>(frames_) : std::span<const u64>();
  }

 private:
  // The system says "running", or a call's number and arguments, then stack pointer and
  // instruction.
  bool SleepsThere() const {
    char text[256];
    const ssize_t size = pread(descriptor_, text, sizeof text - 1, 0);
    if (size <= 0) return false;
    text[size] = 0;
    const char* stackPointer = nullptr;
    const char* instruction = nullptr;
    // Ends with the last two such words: in "0 0x3 0x7ffe10 0x7f20" these are 0x7ffe10 as stack
    // pointer and 0x7f20 as instruction. "running" has none, so `stackPointer` stays null.
    for (const char* word = text; (word = std::strstr(word, " 0x")) != nullptr; ++word) {
      stackPointer = std::exchange(instruction, word);
    }
    if (!stackPointer) return false;
    // A call that a signal interrupted begins anew, two bytes before where it sleeps.
    constexpr u64 kCallInstruction = 2;
    // Noted at 0x1000, it passes from 0x1000 to 0x1002. A lower address wraps around to a huge
    // number and fails.
    return std::strtoull(stackPointer, nullptr, 16) == stackPointer_ &&
           std::strtoull(instruction, nullptr, 16) - instruction_ <= kCallInstruction;
  }

  int descriptor_ = -1;
  u64 stackPointer_ = 0, instruction_ = 0;
  u64 newestSize_ = 0;
  u8 newest_[1024];
  std::vector<u64> frames_;
};

}  // namespace

struct StackSampler::State {
  std::vector<Module> modules;
  std::vector<LoadedModule> described;
  std::map<u32, SleepWatch> sleepers;  // by thread
  u64 frames[kMaxFrames];

  // Needs `modules` sorted by base. With bases 0x1000 and 0x9000 and sizes of 0x2000, 0x2500 is in
  // the first, while 0x4000 lies in the gap and gives null.
  const Module* Find(u64 address) const {
    const auto after = std::ranges::upper_bound(modules, address, {}, &Module::base);
    if (after == modules.begin()) return nullptr;
    const Module& module = *std::prev(after);
    return address - module.base < module.size ? &module : nullptr;
  }
};

StackSampler::StackSampler() : state_(std::make_unique<State>()) {
  dl_iterate_phdr(
      [](dl_phdr_info* info, size_t, void* modules) {
        static_cast<std::vector<Module>*>(modules)->push_back(Describe(*info));
        return 0;
      },
      &state_->modules);
  for (Module& module : state_->modules) {
    // The loader reports the program itself with an empty name. readlink doesn't end the path with
    // a zero, hence the size.
    if (module.path.empty()) {
      char path[4096];
      const ssize_t size = readlink("/proc/self/exe", path, sizeof path);
      if (size > 0) module.path.assign(path, static_cast<size_t>(size));
    } else {
      // RTLD_NOLOAD only adds a reference to what is loaded already; otherwise it gives null and
      // nothing is kept.
      module.kept.reset(dlopen(module.path.c_str(), RTLD_LAZY | RTLD_NOLOAD));
    }
  }
  std::ranges::sort(state_->modules, {}, &Module::base);
  state_->described.assign(state_->modules.begin(), state_->modules.end());

  // Created before the handler is installed: the first use allocates memory, which a signal
  // handler must not do.
  TheCapture();
  struct sigaction action {};
  action.sa_sigaction = CopyThisThread;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_RESTART;
  sigemptyset(&action.sa_mask);
  sigaction(SampleSignal(), &action, nullptr);
}

StackSampler::~StackSampler() = default;

const std::vector<LoadedModule>& StackSampler::Modules() const { return state_->described; }

// The span points into the sampler's own storage, so use or copy it before the next call. It is
// empty if, for example, the thread has ended or didn't answer in time.
std::span<const u64> StackSampler::Sample(u32 thread) {
  SleepWatch& sleeper = state_->sleepers.try_emplace(thread, thread).first->second;
  if (const auto frames = sleeper.FramesIfStillThere(); !frames.empty()) return frames;

  Capture& capture = TheCapture();
  // Set before Asked, so that a handler that sees the request also sees whom it is for.
  capture.thread = thread;
  capture.progress = Capture::Asked;
  if (syscall(SYS_tgkill, getpid(), thread, SampleSignal()) != 0) {
    capture.progress = Capture::Idle;
    return {};
  }
  const bool answered = WaitForAnswer(capture);
  capture.progress = Capture::Idle;
  if (!answered) return {};

  // A copy, because StepOut changes the registers while Note needs those of the newest frame.
  FrameRegisters registers = capture.registers;
  const StackCopy stack{registers[FrameRegisters::kStackPointer],
                        {capture.stack, capture.stackSize}};
  u32 count = 0;
  while (true) {
    const u64 instruction = registers[FrameRegisters::kInstruction];
    if (instruction == 0) break;
    state_->frames[count++] = instruction;
    const Module* module = state_->Find(instruction);
    const u64 stackPointer = registers[FrameRegisters::kStackPointer];
    // From the second frame on, the instruction is a return address, which `count > 1` tells.
    // Callers lie higher on the stack, so a falling stack pointer means the step went wrong.
    if (count == kMaxFrames || !module || !module->frames.StepOut(registers, stack, count > 1) ||
        registers[FrameRegisters::kStackPointer] < stackPointer) {
      break;
    }
  }
  sleeper.Note(capture, {state_->frames, count});
  return {state_->frames, count};
}

}  // namespace platform
