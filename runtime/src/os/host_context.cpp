#include "os/host_context.h"

#include <cxxabi.h>

#include <memory>
#include <new>
#include <optional>

#include "platform/context_switch.h"

namespace HostContext {

namespace {

// What the C++ runtime keeps for each thread: the exceptions being handled and the number in
// flight. The Itanium C++ ABI fixes this layout, but no header declares it.
struct ExceptionState {
  void* caughtExceptions = nullptr;
  unsigned int uncaughtExceptions = 0;
};

thread_local constinit Fiber* t_current = nullptr;
// The thread's own stack as a fiber, while it is one.
thread_local std::unique_ptr<Fiber> t_scheduler;

}  // namespace

class Fiber {
 public:
  Fiber() : thread_(ThreadExceptions()) {}
  Fiber(u64 stackSize, Entry entry, void* parameter)
      : stack_(std::in_place, stackSize),
        suspended_(platform::PrepareStack(stack_->Top(), entry, parameter)),
        thread_(ThreadExceptions()) {}

  void SwitchTo(Fiber& next) {
    exceptions_ = *thread_;
    *thread_ = next.exceptions_;
    t_current = &next;
    platform::platform_switch_stack(&suspended_, next.suspended_);
  }

 private:
  static ExceptionState* ThreadExceptions() {
    return reinterpret_cast<ExceptionState*>(abi::__cxa_get_globals());
  }

  std::optional<platform::GuardedStack> stack_;  // none: the thread's own
  platform::SuspendedStack suspended_ = nullptr;
  ExceptionState exceptions_;
  ExceptionState* const thread_;  // asked once: a fiber never leaves its thread
};

bool InitializeScheduler(Fiber** scheduler) {
  if (!t_current) {
    t_scheduler.reset(new (std::nothrow) Fiber);
    t_current = t_scheduler.get();
  }
  *scheduler = t_current;
  return t_current != nullptr;
}

void ShutdownScheduler(Fiber* scheduler) {
  if (!scheduler || scheduler != t_scheduler.get() || t_current != scheduler) return;
  t_current = nullptr;
  t_scheduler.reset();
}

Fiber* Current() { return t_current; }

bool IsCurrent(const Fiber* fiber) { return fiber && fiber == t_current; }

Fiber* Create(u64 stackSize, Entry entry, void* parameter) {
  try {
    return new Fiber(stackSize, entry, parameter);
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

void Destroy(Fiber* fiber) { delete fiber; }

void Switch(Fiber* fiber) {
  if (fiber != t_current) t_current->SwitchTo(*fiber);
}

}  // namespace HostContext
