// A call of the kind that finds its arguments in the guest's registers and leaves its result there.
//
//   void OSResumeThread_HLE_801aa58c(CpuContext* context) {
//     const GuestCall call(context);
//     call.Return(ResumeThread(call.Argument(0)));
//   }
//
// The caller's registers are the thread's current ones for as long as this object lives.
#pragma once

#include "cpu_context_scope.h"

class GuestCall {
 public:
  // Null: the current context, or the persistent one where there is none.
  explicit GuestCall(CpuContext* context) : context_(Choose(context)), scope_(context_) {}

  u32 Argument(u32 index) const { return context_->gpr[3 + index]; }
  u64 WideArgument(u32 index) const { return u64{Argument(index)} << 32 | Argument(index + 1); }
  void Return(u32 value) const { context_->gpr[3] = value; }
  void ReturnWide(u64 value) const {
    context_->gpr[3] = static_cast<u32>(value >> 32);
    context_->gpr[4] = static_cast<u32>(value);
  }

 private:
  static CpuContext* Choose(CpuContext* context) {
    if (context) return context;
    return g_currentCpuContext ? g_currentCpuContext : GetPersistentCpuContext();
  }
  CpuContext* context_;
  CpuContextScope scope_;
};
