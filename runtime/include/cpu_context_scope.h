// Which CpuContext a host thread is running guest code on, and the objects that change it.
//
// The host's flush-to-zero mode always follows FPSCR.NI of the current context. Every object here
// restores what it found when it goes out of scope, also while an exception passes; they must nest
// strictly. Nothing allocates or locks: scopes and guards sit on every dispatched guest call.
//
// Threads: the state is per host thread. All guest code runs on the main thread, and guest threads
// are fibers of it that share this state.
#pragma once

#include <xmmintrin.h>

#include <cstring>

#include "cpu_context.h"

// constinit keeps the compiler from calling an initialiser wrapper at each access.
inline constinit thread_local CpuContext* g_currentCpuContext = nullptr;  // null when none
inline constinit thread_local u8 g_vrkHostNiActive = 0;                   // 1 while FPSCR.NI is set
// Results of smaller magnitude become a zero of their sign; 0 while FPSCR.NI is clear.
inline constinit thread_local f64 g_vrkNiFlushThreshold = 0.0;

namespace RecompMod {
// The guest function most recently entered through a dispatcher on this thread; fault reports
// print it. 0 when none.
inline constinit thread_local u32 g_currentTranslatedExecutionAddress = 0;
}  // namespace RecompMod

// The context of the main guest thread, and of every host call that has none of its own.
inline constinit CpuContext g_persistentCpu{};
inline CpuContext* GetPersistentCpuContext() { return &g_persistentCpu; }

// Gives r2 and r13 of the persistent context the game's small-data bases where they are still 0.
void InitializePersistentCpuContext();

// The thread's current context. Having none, or one without a stack (r1 = 0), ends the process:
// code that may run without a context reads g_currentCpuContext instead.
CpuContext* CurrentCpuContext();

inline constexpr u32 kMxcsrFlushBits = 0x8040;          // flush-to-zero, denormals-are-zero
inline constexpr f64 kSmallestNormalSingle = 0x1p-126;  // the flush threshold while NI is set

inline void VrkRecordHostNiMode(bool active) {
  g_vrkHostNiActive = active ? 1 : 0;
  g_vrkNiFlushThreshold = active ? kSmallestNormalSingle : 0.0;
}

// Puts the calling thread into the floating-point mode of this FPSCR value. Writing MXCSR stalls
// the pipeline, so an unchanged value is not written.
inline void VrkApplyHostNiMode(u32 fpscr) {
  const bool active = (fpscr & kFpscrNi) != 0;
  const u32 before = _mm_getcsr();
  const u32 after = active ? (before | kMxcsrFlushBits) : (before & ~kMxcsrFlushBits);
  if (after != before) _mm_setcsr(after);
  VrkRecordHostNiMode(active);
}

// What a scope must put back: the previous context with the mode of its FPSCR or, when there was
// none, the saved MXCSR.
inline void VrkRestoreCpuContext(CpuContext* previous, u32 savedMxcsr) {
  g_currentCpuContext = previous;
  if (previous) {
    VrkApplyHostNiMode(previous->fpscr);
  } else {
    _mm_setcsr(savedMxcsr);
    VrkRecordHostNiMode((savedMxcsr & kMxcsrFlushBits) != 0);
  }
}

// Makes a context current. A null context leaves the thread without one and its mode alone.
class CpuContextScope {
 public:
  explicit CpuContextScope(CpuContext* context)
      : previous_(g_currentCpuContext), savedMxcsr_(_mm_getcsr()) {
    g_currentCpuContext = context;
    if (context) VrkApplyHostNiMode(context->fpscr);
  }
  ~CpuContextScope() { VrkRestoreCpuContext(previous_, savedMxcsr_); }
  CpuContextScope(const CpuContextScope&) = delete;
  CpuContextScope& operator=(const CpuContextScope&) = delete;

 private:
  CpuContext* previous_;
  u32 savedMxcsr_;
};

// Makes a private copy of the current context current (of the persistent one when there is none),
// so that a guest interrupt handler or callback cannot disturb the code it interrupts:
//   GuestInterruptCallbackContext callback;
//   callback.Context()->gpr[3] = argument;
//   InvokeIndirectCpu(handler, callback.Context());
class GuestInterruptCallbackContext {
 public:
  GuestInterruptCallbackContext()
      : context_(g_currentCpuContext ? *g_currentCpuContext : g_persistentCpu),
        previous_(g_currentCpuContext),
        savedMxcsr_(_mm_getcsr()) {
    g_currentCpuContext = &context_;
    VrkApplyHostNiMode(context_.fpscr);
  }
  ~GuestInterruptCallbackContext() { VrkRestoreCpuContext(previous_, savedMxcsr_); }
  GuestInterruptCallbackContext(const GuestInterruptCallbackContext&) = delete;
  GuestInterruptCallbackContext& operator=(const GuestInterruptCallbackContext&) = delete;

  CpuContext* Context() { return &context_; }

 private:
  CpuContext context_;
  CpuContext* previous_;
  u32 savedMxcsr_;
};

inline constexpr u32 kFirstNonvolatileRegister = 14;
inline constexpr u32 kNonvolatileRegisterCount = 18;  // r14..r31, f14..f31
inline constexpr u32 kNonvolatileFprMask = 0xFFFFC000;

// Puts the floating-point registers named by a mask (bit n = fn, n = 14..31) back as they were.
// Nearly all masks are one run of registers. Inlined everywhere: with a constant mask the compiler
// does the analysis and copies the run as a block.
class PpcNonvolatileFprGuard {
 public:
  [[gnu::always_inline]] PpcNonvolatileFprGuard(CpuContext* context, u32 mask)
      : context_(context), mask_(mask & kNonvolatileFprMask), runFirst_(0), runCount_(0) {
    if (!context_ || mask_ == 0) return;
    const u32 lowest = mask_ & (0u - mask_);
    const u32 beyond = mask_ + lowest;  // 0 when the run reaches f31
    if ((beyond & (beyond - 1)) == 0) {
      runFirst_ = static_cast<u8>(std::countr_zero(mask_) - kFirstNonvolatileRegister);
      runCount_ = static_cast<u8>(std::popcount(mask_));
    }
    Copy(saved_, context_->fpr + kFirstNonvolatileRegister);
  }
  [[gnu::always_inline]] ~PpcNonvolatileFprGuard() {
    if (context_ && mask_ != 0) Copy(context_->fpr + kFirstNonvolatileRegister, saved_);
  }
  PpcNonvolatileFprGuard(const PpcNonvolatileFprGuard&) = delete;
  PpcNonvolatileFprGuard& operator=(const PpcNonvolatileFprGuard&) = delete;

 private:
  [[gnu::always_inline]] void Copy(u64* to, const u64* from) const {
    // A block of a size known only now would become a string instruction, which takes ten times as
    // long as the one to three registers of most masks.
    if (__builtin_constant_p(runCount_) && runCount_ != 0) {
      std::memcpy(to + runFirst_, from + runFirst_, runCount_ * sizeof(u64));
      return;
    }
    for (u32 rest = mask_ >> kFirstNonvolatileRegister; rest != 0; rest &= rest - 1) {
      const int index = std::countr_zero(rest);
      to[index] = from[index];
    }
  }

  CpuContext* context_;
  u32 mask_;
  u8 runFirst_;  // 0 = f14
  u8 runCount_;  // 0: the mask is not one run
  u64 saved_[kNonvolatileRegisterCount];
};

// Puts r14..r31 of a context back as they were. A null context makes it do nothing.
class PpcNonvolatileGprGuard {
 public:
  explicit PpcNonvolatileGprGuard(CpuContext* context) : context_(context) {
    if (context_) std::memcpy(saved_, context_->gpr + kFirstNonvolatileRegister, sizeof saved_);
  }
  ~PpcNonvolatileGprGuard() {
    if (context_) std::memcpy(context_->gpr + kFirstNonvolatileRegister, saved_, sizeof saved_);
  }
  PpcNonvolatileGprGuard(const PpcNonvolatileGprGuard&) = delete;
  PpcNonvolatileGprGuard& operator=(const PpcNonvolatileGprGuard&) = delete;

 private:
  CpuContext* context_;
  u32 saved_[kNonvolatileRegisterCount];
};
