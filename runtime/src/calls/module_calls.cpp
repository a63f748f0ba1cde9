// Finds the module behind a called address, and answers what its translated code asks.
#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <iostream>
#include <stdexcept>
#include <string_view>
#include <utility>
#include <vector>

#include "calls/front_end_trace.h"
#include "calls/module_binding.h"
#include "guest_dispatch.h"
#include "guest_memory.h"

namespace {

using Binding = KelvaneRsoRuntime::Binding;

std::atomic<int> g_kelvaneFrontEndModules{0};

// By module number, which is small; null where a module is not bound.
using Bindings = std::vector<std::unique_ptr<Binding>>;
Bindings& AllBindings() {
  static auto& all = *new Bindings;
  return all;
}

// Functions called of late, so that a call needs no search in every module. That saves about a
// third of its time with two modules, more with more.
struct RecentCall {
  u32 address = 0;
  Binding* binding = nullptr;
  KelvaneRsoRuntime::Function* function = nullptr;
};
constexpr u32 kRecentCalls = 256;
constinit RecentCall g_recentCalls[kRecentCalls];

RecentCall& RecentCallOf(u32 address) { return g_recentCalls[(address >> 2) % kRecentCalls]; }

Binding& Get(u32 module) {
  const Bindings& all = AllBindings();
  if (module >= all.size() || !all[module]) throw std::runtime_error("Runtime RSO is not bound");
  return *all[module];
}

bool IsFrontEnd(const Binding& binding) {
  return binding.module->name == std::string_view("ScriptGUIScreenFrontEndUI");
}

void Keep(std::unique_ptr<Binding> binding) {
  if (IsFrontEnd(*binding)) ++g_kelvaneFrontEndModules;
  const u32 module = binding->module->moduleId;
  if (AllBindings().size() <= module) AllBindings().resize(module + 1);
  AllBindings()[module] = std::move(binding);
}

void Drop(std::unique_ptr<Binding>& binding) {
  if (IsFrontEnd(*binding)) --g_kelvaneFrontEndModules;
  std::ranges::fill(g_recentCalls, RecentCall{});
  binding.reset();
}

bool Overlap(const Binding& a, const Binding& b) {
  const auto codeOf = [](const Binding& binding) {
    const u32 section = binding.module->prologSection;
    return std::pair(u64{binding.sectionBases[section]},
                     u64{binding.sectionBases[section]} + binding.module->sections[section].size);
  };
  const auto [startA, endA] = codeOf(a);
  const auto [startB, endB] = codeOf(b);
  return startA < endB && startB < endA;
}

// The game may drop a module without calling its epilog, and load another one over it. The old
// binding would then answer for the new module's addresses.
void DropReplacedBindings(const Binding& fresh) {
  for (std::unique_ptr<Binding>& old : AllBindings()) {
    if (!old || (old->module != fresh.module && !Overlap(*old, fresh))) continue;
    if (old->activeFrames != 0) {
      throw std::runtime_error("Cannot replace an RSO binding while its host code is active");
    }
    Drop(old);
  }
}

// Null when no module has its prolog here.
Binding* BindAt(u32 address) {
  for (u64 i = 0; i < g_kelvaneRuntimeRsoModuleCount; ++i) {
    auto binding = KelvaneRsoRuntime::Bind(address, *g_kelvaneRuntimeRsoModules[i]);
    if (!binding) continue;
    DropReplacedBindings(*binding);
    Binding* const kept = binding.get();
    Keep(std::move(binding));
    return kept;
  }
  return nullptr;
}

Binding* FindBinding(u32 address) {
  for (const std::unique_ptr<Binding>& binding : AllBindings()) {
    if (binding && (binding->functions.contains(address) || binding->thunks.contains(address))) {
      return binding.get();
    }
  }
  return nullptr;
}

// The module that this address belongs to now, and its function there unless it is a thunk's.
RecentCall Find(u32 address) {
  RecentCall& recent = RecentCallOf(address);
  Binding* binding = recent.address == address ? recent.binding : FindBinding(address);
  if (!binding || (binding->activeFrames == 0 && !binding->IsStillLoaded())) {
    // Another module may lie here now. If none does, the game has only reused the header.
    if (Binding* const fresh = BindAt(address)) binding = fresh;
  }
  if (!binding) return {};
  if (recent.binding != binding || recent.address != address) {
    const auto function = binding->functions.find(address);
    recent = {address, binding, function != binding->functions.end() ? &function->second : nullptr};
  }
  return recent;
}

// Counts a running call of the module, also when an exception ends it.
class ActiveFrame {
 public:
  explicit ActiveFrame(Binding& binding) : binding_(binding) { ++binding_.activeFrames; }
  ~ActiveFrame() { --binding_.activeFrames; }
  ActiveFrame(const ActiveFrame&) = delete;
  ActiveFrame& operator=(const ActiveFrame&) = delete;

 private:
  Binding& binding_;
};

// The first call of a function is worth a line when it comes from the main executable, or while
// only few functions have been called.
bool TraceEntry(Binding& binding, KelvaneRsoRuntime::Function& function,
                const CpuContext& context) {
  constexpr s32 kEndOfExecutable = static_cast<s32>(0x80590000);
  constexpr u32 kFew = 32;
  if (function.entries++ != 0) return false;
  ++binding.functionsEntered;
  if (static_cast<s32>(context.lr) >= kEndOfExecutable && binding.functionsEntered > kFew) {
    return false;
  }
  const u32 address = function.record.guestAddress;
  std::cerr << fmt::format(
                   "[runtime] [kelvane-rso-enter] target=0x{:x} nominal=0x{:x} sp=0x{:x} "
                   "lr=0x{:x}\n",
                   address, binding.NominalAddress(address), context.gpr[1], context.lr)
            << std::flush;
  return true;
}

bool CallFunction(Binding& binding, KelvaneRsoRuntime::Function& function, CpuContext* context) {
  const ActiveFrame frame(binding);
  const u32 address = function.record.guestAddress;
  if (address == binding.epilog && binding.activeFrames > 1) {
    throw std::runtime_error(
        "Cannot unload an RSO while another translated module frame is active");
  }
  const bool isFrontEnd = binding.module->moduleId == FrontEndTrace::kModule;
  const u32 nominal = isFrontEnd ? binding.NominalAddress(address) : 0;
  if (isFrontEnd) FrontEndTrace::BeforeCall(nominal, *context);
  const bool traced = TraceEntry(binding, function, *context);
  const bool dispatched = TryDispatchRawCpuTarget(&function.record, context);
  if (isFrontEnd) FrontEndTrace::AfterCall(nominal, *context);
  if (traced) {
    std::cerr << fmt::format(
                     "[runtime] [kelvane-rso-return] target=0x{:x} sp=0x{:x} lr=0x{:x} r3=0x{:x} "
                     "dispatched={}\n",
                     address, context->gpr[1], context->lr, context->gpr[3], dispatched ? 1 : 0)
              << std::flush;
  }
  return dispatched;
}

void Retire(u32 module) {
  std::unique_ptr<Binding>& binding = AllBindings()[module];
  const char* const name = binding->module->name;
  Drop(binding);
  std::cerr << fmt::format(
                   "[runtime] [kelvane-rso-retire] module={} reason=original_epilog_return "
                   "active_frames=0\n",
                   name)
            << std::flush;
}

// What the six instructions of a thunk do.
void FollowThunk(u32 target, CpuContext* context) {
  const CpuContextScope scope(context);
  const u32 slot = context->gpr[1] + 4;
  Memory::Write32(slot, context->gpr[12]);
  context->gpr[12] = context->ctr = target;
  context->gpr[12] = Memory::Read32(slot);
  InvokeIndirectCpu(target, context);
}

}  // namespace

bool KELVANE_RSO_TryInvoke(u32 guestAddress, CpuContext* context) {
  if (!context || !KelvaneRsoRuntime::GuestRam(guestAddress)) return false;
  const auto [address, binding, function] = Find(guestAddress);
  if (!binding) return false;
  if (!function) {
    FollowThunk(binding->thunks.at(address), context);
    return true;
  }
  const bool unloads = address == binding->epilog;
  const u32 module = binding->module->moduleId;
  const bool dispatched = CallFunction(*binding, *function, context);
  if (unloads) Retire(module);
  return dispatched;
}

bool KelvaneFrontEndActive() { return g_kelvaneFrontEndModules > 0; }

u32 PPC_RsoRuntimeAddress(u32 module, u32 nominalAddress) {
  return Get(module).RuntimeAddress(nominalAddress);
}

u32 PPC_RsoNominalAddress(u32 module, u32 runtimeAddress) {
  return Get(module).NominalAddress(runtimeAddress);
}

u32 PPC_RsoReadImmediate(u32 module, u32 nominalAddress, u32 kind) {
  const u32 instruction = Memory::Read32(PPC_RsoRuntimeAddress(module, nominalAddress));
  if (kind == 1) return static_cast<u32>(static_cast<s16>(instruction));
  if (kind == 3) return instruction << 16;
  throw std::runtime_error("Unsupported runtime RSO immediate representation");
}

void PPC_RsoImportCall(CpuContext* context, u32 module, u32 nominalAddress) {
  const u32 site = PPC_RsoRuntimeAddress(module, nominalAddress);
  u32 target;
  if (!DecodeRelativeBranch(site, Memory::Read32(site), target)) {
    throw std::runtime_error("Invalid runtime RSO import branch");
  }
  const bool traced = module == FrontEndTrace::kModule && FrontEndTrace::IsQuery(nominalAddress);
  const u32 argument = context->gpr[3];
  InvokeIndirectCpu(target, context);
  if (traced) FrontEndTrace::QueryAnswered(nominalAddress, target, argument, *context);
}
