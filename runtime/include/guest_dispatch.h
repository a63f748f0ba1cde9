// Calls from a guest address to host code.
//
// Translated code calls most guest functions directly. Everything else comes through here: calls
// and jumps to computed addresses, and host code that runs a guest callback or routine. The target
// runs with the given context current, in the floating-point mode of its FPSCR; the non-volatile
// registers that the target's registration names are put back afterwards. An address that nothing
// serves ends the process with a report. Exceptions of the target pass through after the restores.
//
// Threads: the thread that runs guest code (the main thread).
#pragma once

#include "cpu_context_scope.h"
#include "translated_function_registry.h"

// bctrl, blrl, and host code that runs a guest callback. A null context means the persistent one.
void InvokeIndirectCpu(u32 guestAddress, CpuContext* context);

// bctr that leaves the function: translated code makes it its last call.
void InvokeIndirectJump(u32 guestAddress, CpuContext* context);

// Runs one dispatch record. False when there is none, or none with a host function.
bool TryDispatchRawCpuTarget(const RawDispatchRecord* record, CpuContext* context);

[[noreturn]] void ReportMissingCpuTarget(u32 guestAddress, CpuContext* context);
[[noreturn]] void ReportMissingIndirectJumpTarget(u32 guestAddress, CpuContext* context);

// Takes the post-processing paths that the player switched off out of a renderer's path mask.
u32 FilterScnRendererPathMaskOption(u32 mask);

// ---- Host calls of one fixed guest function

// Looks a registration up, remembering the answer on this thread once the registry is frozen.
const TranslatedFunctionInfo* ResolveCpuTargetInfo(u32 guestAddress);
// Runs a registration (invoke must not be null).
void InvokeTranslatedFunction(const TranslatedFunctionInfo& target, CpuContext* context);

// Through the registry only, never into relocatable modules.
void InvokeDirectCpu(u32 guestAddress, CpuContext* context);

// ---- Dispatch stubs of translated code
//
// A function whose registration has a non-zero fprSaveMask is never called directly, but through
// its stub. The generated program names each such target once, before the first use:
//
//   extern "C" void func_802FF448(CpuContext*);
//   template <> struct KnownTranslatedCpuTarget<0x802FF448> {
//     static constexpr TranslatedFunction kFunction = func_802FF448;
//     static constexpr u32 kFprSaveMask = 0xC0000000;
//   };
//   ...
//   DispatchKnownTranslatedCpuTargetStatic<0x802FF448>(context);
//
// No interrupt poll follows a stub call.

template <u32 kGuestAddress>
struct KnownTranslatedCpuTarget;

// Shows a function as the executing one for as long as it runs.
class TranslatedExecutionScope {
 public:
  explicit TranslatedExecutionScope(u32 guestAddress)
      : previous_(RecompMod::g_currentTranslatedExecutionAddress) {
    RecompMod::g_currentTranslatedExecutionAddress = guestAddress;
  }
  ~TranslatedExecutionScope() { RecompMod::g_currentTranslatedExecutionAddress = previous_; }
  TranslatedExecutionScope(const TranslatedExecutionScope&) = delete;
  TranslatedExecutionScope& operator=(const TranslatedExecutionScope&) = delete;

 private:
  u32 previous_;
};

// The context must not be null. All callers share one copy: inlined guards would bloat every call.
template <u32 kGuestAddress>
[[gnu::noinline]] void DispatchKnownTranslatedCpuTargetStatic(CpuContext* context) {
  using Target = KnownTranslatedCpuTarget<kGuestAddress>;
  if (context == g_currentCpuContext) [[likely]] {
    const PpcNonvolatileFprGuard registers(context, Target::kFprSaveMask);
    Target::kFunction(context);
    return;
  }
  const CpuContextScope scope(context);
  const TranslatedExecutionScope executing(kGuestAddress);
  const PpcNonvolatileFprGuard registers(context, Target::kFprSaveMask);
  Target::kFunction(context);
}

// The body of a guest function that is one branch to a target with a stub. The only translated form
// that accepts a null context.
template <u32 kGuestAddress>
inline void BranchToKnownTranslatedCpuTarget(CpuContext* context) {
  DispatchKnownTranslatedCpuTargetStatic<kGuestAddress>(context ? context
                                                                : GetPersistentCpuContext());
}
