/*
 * Keeps guest call chains alive on fibers and hands control between them. Transfer marks the
 * target active and switches stacks; a new target begins in Enter, an old one returns from its own
 * Switch call. Whichever stack gains control first applies its registers and floating-point mode
 * through ApplyActiveContext. When a bootstrap ends, Enter stores the exception and returns to the
 * root, which throws it from Transfer.
 */
#include "os/host_continuations.h"

#include <stdexcept>
#include <utility>

#include "cpu_context_scope.h"

namespace {

constexpr u64 kStackSize = 4 * 1024 * 1024;

}  // namespace

struct KelvaneHostContinuations::Record {
  // A new continuation owns its registers, so suspending it needs no copying: they simply stay in
  // its record.
  CpuContext* Context() { return external ? external : &embedded; }

  HostContext::Fiber* fiber = nullptr;
  KelvaneHostContinuations* owner = nullptr;
  CpuContext embedded{};
  CpuContext* external = nullptr;  // the root runs on the context of the code that bound it
  u32 id = 0;
  bool finished = false;
};

KelvaneHostContinuations::KelvaneHostContinuations(Bootstrap bootstrap)
    : bootstrap_(std::move(bootstrap)) {}

KelvaneHostContinuations::~KelvaneHostContinuations() {
  // The root's fiber is the host thread's own stack, which HostContext owns, so this set never
  // frees it.
  for (auto& [id, record] : records_) {
    // The process may end on a continuation: its stack must outlive this very call.
    if (record.get() != root_ && !HostContext::IsCurrent(record->fiber)) {
      HostContext::Destroy(record->fiber);
    }
  }
}

void KelvaneHostContinuations::BindRoot(u32 id, CpuContext* context) {
  if (!context || id == 0 || root_) {
    throw std::runtime_error("Invalid root continuation binding");
  }
  if (!HostContext::Current()) throw std::runtime_error("Host thread is not a fiber");
  auto root = std::make_unique<Record>();
  root->fiber = HostContext::Current();
  root->owner = this;
  root->external = context;
  root->id = id;
  root_ = active_ = root.get();
  records_.emplace(id, std::move(root));
}

u32 KelvaneHostContinuations::Transfer(u32 id, CpuContext* context) {
  if (id == 0 || !root_) throw std::runtime_error("Unbound continuation transfer");
  Record& self = *active_;
  // Both halves must agree: the caller passes the active record's registers and runs on its stack.
  // Otherwise the switch would save one execution under another's record.
  if (self.Context() != context || !HostContext::IsCurrent(self.fiber)) {
    throw std::runtime_error("Continuation owner does not match active CPU/host stack");
  }
  if (id == self.id) return id;

  Record& target = Find(id, context);
  if (target.finished) throw std::runtime_error("Attempt to resume a finished continuation");
  // Set before the switch, because the target's stack reads active_ to find its registers.
  active_ = &target;
  // The address belongs to this call chain. It is kept in a local on this stack, and the target
  // starts from 0 or puts back its own.
  const u32 executing = std::exchange(RecompMod::g_currentTranslatedExecutionAddress, 0);
  HostContext::Switch(target.fiber);
  RecompMod::g_currentTranslatedExecutionAddress = executing;

  // Something has switched back to this stack.
  if (active_ != &self) throw std::runtime_error("Wrong host continuation resumed");
  // Until this call, the global context pointer still names the execution that switched here.
  ApplyActiveContext();
  if (stored_) std::rethrow_exception(stored_);
  return self.id;
}

u32 KelvaneHostContinuations::ActiveId() const { return active_ ? active_->id : 0; }

bool KelvaneHostContinuations::Discard(u32 id) {
  const auto found = records_.find(id);
  if (found == records_.end()) return false;
  const Record* record = found->second.get();
  // The root must stay for errors to return to, and freeing the active stack would pull it from
  // under this call.
  if (record == root_ || record == active_) return false;
  HostContext::Destroy(record->fiber);
  records_.erase(found);
  return true;
}

void KelvaneHostContinuations::Enter(void* parameter) {
  Record& self = *static_cast<Record*>(parameter);
  KelvaneHostContinuations& set = *self.owner;
  // The switch below must not happen inside a catch block, or the exception would stay "being
  // handled" on a stack that never runs again.
  set.ApplyActiveContext();
  try {
    set.bootstrap_(self.id, self.Context());
    throw std::runtime_error("Guest bootstrap returned without a guest exit continuation");
  } catch (...) {
    set.stored_ = std::current_exception();
  }
  self.finished = true;
  // The root's Transfer compares active_ with its own record on waking, so this must precede the
  // switch.
  set.active_ = set.root_;
  HostContext::Switch(set.root_->fiber);
  // Not reached in normal use: Transfer refuses a finished record, so nothing resumes this stack.
  std::terminate();
}

KelvaneHostContinuations::Record& KelvaneHostContinuations::Find(u32 id,
                                                                 CpuContext* creatorContext) {
  const auto found = records_.find(id);
  if (found != records_.end()) return *found->second;

  auto record = std::make_unique<Record>();
  record->owner = this;
  record->id = id;
  record->embedded = *creatorContext;
  // The fiber keeps this raw pointer. It stays good when the map takes the record, because moving
  // a unique_ptr does not move what it points to.
  record->fiber = HostContext::Create(kStackSize, &Enter, record.get());
  // Thrown before the map has an entry, so a later Transfer to this id can try again.
  if (!record->fiber) throw std::runtime_error("Cannot allocate Kelvane host continuation");
  return *records_.emplace(id, std::move(record)).first->second;
}

void KelvaneHostContinuations::ApplyActiveContext() {
  g_currentCpuContext = active_->Context();
  VrkApplyHostNiMode(active_->Context()->fpscr);
}
