/*
 * Takes a guest address to the host function that stands for it and calls that with the right
 * registers and context. A lookup goes through the dispatch records, then the registrations, then
 * the loaded modules, and ends in a report if none has the address. Once the registry is
 * published, two small tables per thread shorten the first two steps. All calls but those into
 * modules end in Call(), which saves registers and switches context only where needed.
 */
#include "guest_dispatch.h"

#include "cpu/game_graphics_options.h"
#include "rso_modules.h"

constinit thread_local u32 RecompMod::g_currentTranslatedExecutionAddress = 0;

namespace {

// Recent lookups of this thread, remembered misses too. Read only once the registry is frozen,
// when no answer can change, so entries are never invalidated.
constexpr u32 kMemoSlots = 512;
constinit thread_local IndirectRawDispatchMemoEntry g_indirectRawDispatchMemo[kMemoSlots]{};
constinit thread_local IndirectResolvedDispatchMemoEntry
    g_indirectResolvedDispatchMemo[kMemoSlots]{};

// Guest code is aligned to four bytes, so the low two bits tell nothing. The factor is odd, so 512
// successive instructions get 512 different slots, and addresses 2048 bytes apart share one.
// 0x80003104 gives word 65 modulo 512, and 65 * 433 = 28145 leaves slot 497.
constexpr u32 MemoSlot(u32 guestAddress) {
  return ((guestAddress >> 2) * 433) & (kMemoSlots - 1);
}

// The game's scene-renderer creation, with its path mask in r4.
constexpr u32 kCreateSceneRenderer = 0x8023BD38;
// Returns with the registers of another guest thread.
constexpr u32 kNativeContextLoad = 0x801A1F58;

struct CallTarget {
  u32 guestAddress;
  TranslatedFunction function;
  u32 fprSaveMask;
  bool preserveGprs;
};

// Kept apart so that the plain case below needs no stack for the saved registers.
[[gnu::noinline]] void CallPreserving(const CallTarget& target, CpuContext* context) {
  // Both guards put their registers back when they leave scope, after the context scope below has
  // ended.
  const PpcNonvolatileFprGuard floats(context, target.fprSaveMask);
  const PpcNonvolatileGprGuard integers(target.preserveGprs ? context : nullptr);
  if (context == g_currentCpuContext) {
    target.function(context);
  } else {
    const CpuContextScope scope(context);
    target.function(context);
  }
}

inline void Call(const CallTarget& target, CpuContext* context) {
  // Address 0 means that the target has none; the address already noted then stays.
  const TranslatedExecutionScope executing(target.guestAddress != 0
                                               ? target.guestAddress
                                               : RecompMod::g_currentTranslatedExecutionAddress);
  if (target.fprSaveMask == 0 && !target.preserveGprs && context == g_currentCpuContext) [[likely]] {
    target.function(context);
  } else {
    CallPreserving(target, context);
  }
}

// False means that nothing ran and the caller may try another way. A remembered miss arrives here
// as null.
inline bool CallRecord(const RawDispatchRecord* record, CpuContext* context) {
  if (!record || !record->hostFunction) return false;
  Call({record->guestAddress, record->hostFunction, record->fprSaveMask, record->preserveGprs != 0},
       context);
  return true;
}

inline bool CallThroughRawMemo(u32 guestAddress, CpuContext* context) {
  if (!TranslatedFunctionRegistry::LookupPublished()) return false;
  IndirectRawDispatchMemoEntry& slot = g_indirectRawDispatchMemo[MemoSlot(guestAddress)];
  // The flag is needed because an untouched slot holds address 0 and would match a jump to 0.
  const bool remembered = slot.valid && slot.guestAddress == guestAddress;
  return CallRecord(
      remembered ? slot.record
                 : TranslatedFunctionRegistry::FindRawByAddressPtrMiss(guestAddress, slot),
      context);
}

// The ways after the dispatch records: the registrations, then the game's loaded modules.
[[gnu::noinline]] bool CallThroughRegistryOrModules(u32 guestAddress, CpuContext* context) {
  const TranslatedFunctionInfo* target = ResolveCpuTargetInfo(guestAddress);
  if (target && target->invoke) {
    InvokeTranslatedFunction(*target, context);
    return true;
  }
  return KELVANE_RSO_TryInvoke(guestAddress, context);
}

}  // namespace

// A null context is replaced first because the mask filter writes to it. The filter comes before
// the lookup, so it works whichever way finds the function.
void InvokeIndirectCpu(u32 guestAddress, CpuContext* context) {
  if (!context) context = GetPersistentCpuContext();
  if (guestAddress == kCreateSceneRenderer) [[unlikely]] {
    context->gpr[4] = FilterScnRendererPathMaskOption(context->gpr[4]);
  }
  if (guestAddress == 0) [[unlikely]] ReportMissingCpuTarget(guestAddress, context);
  if (CallThroughRawMemo(guestAddress, context)) [[likely]] return;
  if (CallThroughRegistryOrModules(guestAddress, context)) return;
  ReportMissingCpuTarget(guestAddress, context);
}

// Differs from the call above in its report and in leaving r4 alone.
void InvokeIndirectJump(u32 guestAddress, CpuContext* context) {
  if (!context) context = GetPersistentCpuContext();
  if (CallThroughRawMemo(guestAddress, context)) [[likely]] return;
  if (CallThroughRegistryOrModules(guestAddress, context)) return;
  ReportMissingIndirectJumpTarget(guestAddress, context);
}

bool TryDispatchRawCpuTarget(const RawDispatchRecord* record, CpuContext* context) {
  return CallRecord(record, context);
}

const TranslatedFunctionInfo* ResolveCpuTargetInfo(u32 guestAddress) {
  if (!TranslatedFunctionRegistry::LookupPublished()) {
    return TranslatedFunctionRegistry::FindByAddressPtrSlow(guestAddress);
  }
  IndirectResolvedDispatchMemoEntry& slot = g_indirectResolvedDispatchMemo[MemoSlot(guestAddress)];
  if (!slot.valid || slot.guestAddress != guestAddress) {
    // A null result is stored as well, so an unknown address is searched for only once while it
    // keeps the slot.
    slot = {1, guestAddress, TranslatedFunctionRegistry::FindByAddressPtrSlow(guestAddress)};
  }
  return slot.record;
}

void InvokeTranslatedFunction(const TranslatedFunctionInfo& target, CpuContext* context) {
  // Native functions are host code and don't keep the guest's registers by themselves. The context
  // load is left out because its purpose is to change them: restoring them would undo the thread
  // switch.
  const bool preserveGprs = target.kind == kNative && target.guestAddress != kNativeContextLoad;
  Call({target.guestAddress, target.invoke, target.fprSaveMask & kNonvolatileFprMask, preserveGprs},
       context);
}

u32 FilterScnRendererPathMaskOption(u32 mask) {
  // Path 0x20 never worked outside the console.
  constexpr u32 kAlwaysDisabled = 0x20;
  // With 0x10 disabled, a mask of 0x3F becomes 0x0F. Bits are only ever removed, so a path that
  // the game left out stays out.
  return mask & ~RuntimeGameGraphicsOptions::DisabledPostProcessingPathsState().load() &
         ~kAlwaysDisabled;
}
