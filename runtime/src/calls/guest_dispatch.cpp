#include "guest_dispatch.h"

#include "calls/game_graphics_options.h"
#include "memory/game_addresses.h"
#include "rso_modules.h"

namespace {

// Recent lookups of this thread, remembered misses too. Filled only once the registry is frozen,
// when no answer can change, so entries are never invalidated.
constexpr u32 kMemoSlots = 512;

struct RawMemoSlot {
  IndirectRawDispatchMemoEntry lookup;
  // The record's function when a call needs no preparation at all, else null. Going through the
  // record instead takes a remembered call from 2.9 ns to 4 ns.
  TranslatedFunction plainFunction;
};
constinit thread_local RawMemoSlot g_indirectRawDispatchMemo[kMemoSlots]{};

struct ResolvedMemoSlot {
  u8 valid;
  u32 guestAddress;
  const TranslatedFunctionInfo* target;
};
constinit thread_local ResolvedMemoSlot g_indirectResolvedDispatchMemo[kMemoSlots]{};

constexpr u32 MemoSlot(u32 guestAddress) { return ((guestAddress >> 2) * 433) & (kMemoSlots - 1); }

struct CallTarget {
  u32 guestAddress;
  TranslatedFunction function;
  u32 fprSaveMask;
  bool preserveGprs;
};

template <u32 kFprSaveMask>
void CallInCurrentContext(const CallTarget& target, CpuContext* context) {
  const PpcNonvolatileFprGuard floats(context, kFprSaveMask);
  target.function(context);
}

// Any registers, any context.
void CallPreserving(const CallTarget& target, CpuContext* context) {
  const PpcNonvolatileFprGuard floats(context, target.fprSaveMask);
  const PpcNonvolatileGprGuard integers(target.preserveGprs ? context : nullptr);
  if (context == g_currentCpuContext) {
    target.function(context);
  } else {
    const CpuContextScope scope(context);
    target.function(context);
  }
}

void Call(const CallTarget& target, CpuContext* context) {
  const TranslatedExecutionScope executing(target.guestAddress != 0
                                               ? target.guestAddress
                                               : RecompMod::g_currentTranslatedExecutionAddress);
  if (context == g_currentCpuContext && !target.preserveGprs) {
    // Four of five functions with a mask have one of these. Knowing it at compile time takes their
    // calls from 18 ns to 7 ns.
    switch (target.fprSaveMask) {
      case 0: return CallInCurrentContext<0>(target, context);
      case 0x80000000: return CallInCurrentContext<0x80000000>(target, context);
      case 0xC0000000: return CallInCurrentContext<0xC0000000>(target, context);
      case 0xE0000000: return CallInCurrentContext<0xE0000000>(target, context);
      default: break;
    }
  }
  CallPreserving(target, context);
}

bool CallRecord(const RawDispatchRecord* record, CpuContext* context) {
  if (!record || !record->hostFunction) return false;
  Call({record->guestAddress, record->hostFunction, record->fprSaveMask, record->preserveGprs != 0},
       context);
  return true;
}

// The common case of both transfers: a remembered function that preserves everything itself,
// called with the context that is current already.
inline bool CallRemembered(u32 guestAddress, CpuContext* context) {
  const RawMemoSlot& slot = g_indirectRawDispatchMemo[MemoSlot(guestAddress)];
  const TranslatedFunction function = slot.plainFunction;
  if (slot.lookup.guestAddress != guestAddress || !function || !context ||
      context != g_currentCpuContext) {
    return false;
  }
  const TranslatedExecutionScope executing(guestAddress);
  function(context);
  return true;
}

bool CallThroughRawMemo(u32 guestAddress, CpuContext* context) {
  if (!TranslatedFunctionRegistry::LookupPublished()) return false;
  RawMemoSlot& slot = g_indirectRawDispatchMemo[MemoSlot(guestAddress)];
  if (!slot.lookup.valid || slot.lookup.guestAddress != guestAddress) {
    const RawDispatchRecord* record =
        TranslatedFunctionRegistry::FindRawByAddressPtrMiss(guestAddress, slot.lookup);
    const bool plain = record && record->fprSaveMask == 0 && record->preserveGprs == 0 &&
                       guestAddress != 0 && guestAddress != kGame.createSceneRenderer;
    slot.plainFunction = plain ? record->hostFunction : nullptr;
  }
  return CallRecord(slot.lookup.record, context);
}

// All ways to host code: the dispatch records, the registrations, the game's loaded modules.
bool CallAnywhere(u32 guestAddress, CpuContext* context) {
  if (CallThroughRawMemo(guestAddress, context)) return true;
  const TranslatedFunctionInfo* target = ResolveCpuTargetInfo(guestAddress);
  if (target && target->invoke) {
    InvokeTranslatedFunction(*target, context);
    return true;
  }
  return KELVANE_RSO_TryInvoke(guestAddress, context);
}

// Apart from the common case, so that it needs no registers or stack of theirs.
[[gnu::noinline]] void CallOrReport(u32 guestAddress, CpuContext* context) {
  if (!context) context = GetPersistentCpuContext();
  if (guestAddress == 0) ReportMissingCpuTarget(guestAddress, context);
  if (guestAddress == kGame.createSceneRenderer) {
    context->gpr[4] = FilterScnRendererPathMaskOption(context->gpr[4]);
  }
  if (!CallAnywhere(guestAddress, context)) ReportMissingCpuTarget(guestAddress, context);
}

[[gnu::noinline]] void JumpOrReport(u32 guestAddress, CpuContext* context) {
  if (!context) context = GetPersistentCpuContext();
  if (!CallAnywhere(guestAddress, context)) ReportMissingIndirectJumpTarget(guestAddress, context);
}

}  // namespace

void InvokeIndirectCpu(u32 guestAddress, CpuContext* context) {
  if (!CallRemembered(guestAddress, context)) CallOrReport(guestAddress, context);
}

void InvokeIndirectJump(u32 guestAddress, CpuContext* context) {
  if (!CallRemembered(guestAddress, context)) JumpOrReport(guestAddress, context);
}

bool TryDispatchRawCpuTarget(const RawDispatchRecord* record, CpuContext* context) {
  return CallRecord(record, context);
}

const TranslatedFunctionInfo* ResolveCpuTargetInfo(u32 guestAddress) {
  if (!TranslatedFunctionRegistry::LookupPublished()) {
    return TranslatedFunctionRegistry::FindByAddressPtrSlow(guestAddress);
  }
  ResolvedMemoSlot& slot = g_indirectResolvedDispatchMemo[MemoSlot(guestAddress)];
  if (!slot.valid || slot.guestAddress != guestAddress) {
    slot = {1, guestAddress, TranslatedFunctionRegistry::FindByAddressPtrSlow(guestAddress)};
  }
  return slot.target;
}

void InvokeTranslatedFunction(const TranslatedFunctionInfo& target, CpuContext* context) {
  Call({target.guestAddress, target.invoke, target.fprSaveMask & kNonvolatileFprMask,
        target.PreservesGprs()},
       context);
}

void InvokeDirectCpu(u32 guestAddress, CpuContext* context) {
  if (!context) context = GetPersistentCpuContext();
  const TranslatedFunctionInfo* target = ResolveCpuTargetInfo(guestAddress);
  if (!target || !target->invoke) ReportMissingCpuTarget(guestAddress, context);
  InvokeTranslatedFunction(*target, context);
}

u32 FilterScnRendererPathMaskOption(u32 mask) {
  // Path 0x20 never worked outside the console.
  constexpr u32 kAlwaysDisabled = 0x20;
  return mask & ~RuntimeGameGraphicsOptions::DisabledPostProcessingPathsState().load() &
         ~kAlwaysDisabled;
}
