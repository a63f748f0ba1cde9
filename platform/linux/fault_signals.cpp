#include "platform/fault_signals.h"

#include <signal.h>
#include <sys/mman.h>
#include <sys/uio.h>
#include <ucontext.h>
#include <unistd.h>

#include <atomic>
#include <mutex>
#include <stdexcept>

namespace platform {
namespace {

constexpr int kFaultSignals[] = {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP};

// Fixed size: the handler reads it while another thread may add to it.
constexpr int kMaxServicers = 8;
std::atomic<FaultServicer> g_servicers[kMaxServicers];
std::atomic<FatalFaultReporter> g_reporter{nullptr};

// Reports read debug information, format text and show a window on this stack.
constexpr size_t kFaultStackSize = 1024 * 1024;
constexpr size_t kGuardSize = 4096;

class FaultStack {
 public:
  FaultStack() {
    void* mapping = mmap(nullptr, kGuardSize + kFaultStackSize, PROT_READ | PROT_WRITE,
                         MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (mapping == MAP_FAILED) return;  // faults then run on the normal stack
    mprotect(mapping, kGuardSize, PROT_NONE);
    stack_t stack{};
    stack.ss_sp = static_cast<char*>(mapping) + kGuardSize;
    stack.ss_size = kFaultStackSize;
    if (sigaltstack(&stack, nullptr) != 0) {
      munmap(mapping, kGuardSize + kFaultStackSize);
      return;
    }
    mapping_ = mapping;
  }
  ~FaultStack() {
    if (!mapping_) return;
    stack_t off{};
    off.ss_flags = SS_DISABLE;
    // Refused while this very stack is in use: a reporter has called exit inside a fault.
    if (sigaltstack(&off, nullptr) != 0) return;
    munmap(mapping_, kGuardSize + kFaultStackSize);
  }
  FaultStack(const FaultStack&) = delete;
  FaultStack& operator=(const FaultStack&) = delete;

 private:
  void* mapping_ = nullptr;
};

FaultRecord Describe(int signal, const siginfo_t& info, const ucontext_t& context) {
  FaultRecord fault;
  fault.signal = signal;
  // Faults without an address (a non-canonical one, say) come with SI_KERNEL.
  fault.memoryAccess =
      (signal == SIGSEGV || signal == SIGBUS) && info.si_code > 0 && info.si_code != SI_KERNEL;
  if (fault.memoryAccess) {
    constexpr greg_t kWriteBit = 2, kFetchBit = 16;  // of the page-fault error code
    fault.accessedAddress = reinterpret_cast<u64>(info.si_addr);
    fault.isWrite = (context.uc_mcontext.gregs[REG_ERR] & kWriteBit) != 0;
    fault.isCall = (context.uc_mcontext.gregs[REG_ERR] & kFetchBit) != 0 ||
                   fault.accessedAddress == static_cast<u64>(context.uc_mcontext.gregs[REG_RIP]);
  }
  fault.instructionPointer = static_cast<u64>(context.uc_mcontext.gregs[REG_RIP]);
  fault.stackPointer = static_cast<u64>(context.uc_mcontext.gregs[REG_RSP]);
  return fault;
}

// After a call to an address without code, the stack can't be followed from there. As if the call
// had returned, it can.
void ReturnFromNowhere(ucontext_t& context) {
  greg_t* const registers = context.uc_mcontext.gregs;
  u64 caller = 0;
  const iovec here{&caller, sizeof caller};
  const iovec there{reinterpret_cast<void*>(registers[REG_RSP]), sizeof caller};
  // Not a plain read: the stack pointer may be broken too.
  if (process_vm_readv(getpid(), &here, 1, &there, 1, 0) != sizeof caller) return;
  registers[REG_RIP] = static_cast<greg_t>(caller);
  registers[REG_RSP] += 8;
}

void HandleFault(int signal, siginfo_t* info, void* context) {
  const int savedErrno = errno;
  const FaultRecord fault = Describe(signal, *info, *static_cast<ucontext_t*>(context));
  if (fault.memoryAccess) {
    for (const auto& entry : g_servicers) {
      const FaultServicer servicer = entry.load(std::memory_order_acquire);
      if (servicer && servicer(fault)) {
        errno = savedErrno;
        return;
      }
    }
  }
  if (const FatalFaultReporter reporter = g_reporter.load(std::memory_order_acquire)) {
    if (fault.isCall) ReturnFromNowhere(*static_cast<ucontext_t*>(context));
    reporter(fault);
  }
  // Nobody ended the process: the system does, when the instruction faults again.
  ::signal(signal, SIG_DFL);
  if (info->si_code <= 0) raise(signal);  // it was sent, and would not come again
}

void InstallHandler() {
  static std::once_flag once;
  std::call_once(once, [] {
    struct sigaction action {};
    action.sa_sigaction = HandleFault;
    // NODEFER: a fault inside a servicer or reporter must arrive too, not kill silently.
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    sigemptyset(&action.sa_mask);
    for (const int signal : kFaultSignals) sigaction(signal, &action, nullptr);
  });
  PrepareThreadForFaults();
}

}  // namespace

void AddFaultServicer(FaultServicer servicer) {
  static std::mutex adding;
  {
    const std::lock_guard lock(adding);
    for (auto& entry : g_servicers) {
      const FaultServicer present = entry.load();
      if (present == servicer) break;
      if (!present) {
        entry.store(servicer, std::memory_order_release);
        break;
      }
      if (&entry == &g_servicers[kMaxServicers - 1]) {
        throw std::runtime_error("too many fault servicers");
      }
    }
  }
  InstallHandler();
}

void SetFatalFaultReporter(FatalFaultReporter reporter) {
  g_reporter.store(reporter, std::memory_order_release);
  InstallHandler();
}

void PrepareThreadForFaults() {
  static thread_local const FaultStack t_stack;
  (void)t_stack;
}

const char* FaultName(int signal) {
  switch (signal) {
    case SIGSEGV: return "SIGSEGV";
    case SIGBUS: return "SIGBUS";
    case SIGILL: return "SIGILL";
    case SIGFPE: return "SIGFPE";
    case SIGTRAP: return "SIGTRAP";
    default: return "unknown signal";
  }
}

}  // namespace platform
