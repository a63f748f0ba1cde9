// A host stack and a register file for every guest execution that can be suspended.
//
// Translated functions are nested host calls, so a guest thread cannot be resumed by a jump: its
// call chain must still stand on a host stack. A set of continuations keeps one such stack for each
// id. The id is the user's; the set of the guest's threads uses the address of their context
// record.
//
// A continuation ends when its bootstrap function returns or throws. Both are errors, because guest
// threads leave by switching away: the exception is thrown again out of the root's pending
// Transfer.
//
// Threads: a set belongs to the thread that binds its root.
#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <unordered_map>

#include "cpu_context.h"
#include "os/host_context.h"

class KelvaneHostContinuations {
 public:
  // Runs the guest code of a new continuation on its own stack and context; must not return.
  using Bootstrap = std::function<void(u32 id, CpuContext* context)>;

  explicit KelvaneHostContinuations(Bootstrap bootstrap);
  ~KelvaneHostContinuations();  // the stacks are dropped without unwinding
  KelvaneHostContinuations(const KelvaneHostContinuations&) = delete;
  KelvaneHostContinuations& operator=(const KelvaneHostContinuations&) = delete;

  // Makes the running fiber the root continuation. Once, and before the first Transfer.
  void BindRoot(u32 id, CpuContext* context);

  // Suspends the active continuation, whose context must be the one given, and continues `id`,
  // which starts with a copy of that context when it is new. Returns the caller's own id when
  // something transfers back to it. Throws std::runtime_error when the rules are broken.
  u32 Transfer(u32 id, CpuContext* context);

  // Drops a suspended continuation, so that the next Transfer to its id starts a new one.
  // False when there is none, or it is the root or the active one.
  bool Discard(u32 id);

  u32 ActiveId() const;  // 0 while no root is bound

 private:
  struct Record;

  [[noreturn]] static void Enter(void* record);
  Record& Find(u32 id, CpuContext* creatorContext);
  void ApplyActiveContext();  // first on every stack that is switched to

  Bootstrap bootstrap_;
  std::unordered_map<u32, std::unique_ptr<Record>> records_;
  Record* root_ = nullptr;
  Record* active_ = nullptr;
  std::exception_ptr stored_;  // from a continuation that ended; the root throws it again
};
