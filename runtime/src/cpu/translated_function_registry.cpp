/*
 * Collects functions by guest address, settles which registration wins at each address, and
 * answers lookups by guest and by host address. Functions and the static table must be registered
 * before Finalize, which rebuilds the indices, checks the table against the winners and freezes
 * everything. Until then, lookups in the registrations take the mutex; afterwards they read
 * without it. Lookups for raw dispatch try the static table first and then a sorted list of the
 * records that it doesn't cover.
 */
#include "translated_function_registry.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <mutex>
#include <stdexcept>
#include <string>
#include <unordered_map>
#include <vector>

#include "cpu/static_dispatch_table.h"
#include "cpu_context_scope.h"
#include "diagnostics/fatal_report.h"

// Finalize sets this last, once the indices are complete and frozen.
bool TranslatedFunctionRegistry::lookupPublished_ = false;

namespace {

// Refers to the registration by position, which stays right because none is ever removed.
struct HostEntryRef {
  u64 hostAddress;
  u64 index;  // into the registrations
};

// The registrations in `functions` are the source, losing ones included; the indices hold
// positions in it and can be rebuilt from it at any time before the freeze.
struct RegistryState {
  std::mutex mutex;  // guards everything until the freeze; afterwards nothing changes
  std::deque<TranslatedFunctionInfo> functions;              // a deque: records never move
  std::unordered_map<u32, u64> addressIndex;                 // the winner at each address
  std::unordered_map<u32, std::vector<u64>> addressEntries;  // all registrations there
  // In order of registration at first; searchable only after RebuildIndicesLocked has sorted it.
  std::vector<HostEntryRef> hostIndex;
  std::vector<RawDispatchRecord> dynamicRawEntries;  // what the static table doesn't cover
  const StaticIndirectDispatchTable* table = nullptr;
  // Counted in Register alone, for the log line in Finalize; a rebuild doesn't add to it.
  u64 priorityOverrides = 0;
  // Read without the mutex. It is stored after all other changes, so a thread that sees true also
  // sees the finished indices.
  std::atomic<bool> frozen{false};
};

// Built on first use, since registration comes before other initialisers, and never destroyed:
// a stack trace may be wanted after the last one.
RegistryState& Registry() {
  static RegistryState& state = *new RegistryState;
  return state;
}

// Output streams may not exist yet during registration; the C stream always does.
void LogRuntime(const std::string& text) {
  const std::string line = "[runtime] " + text + "\n";
  std::fwrite(line.data(), 1, line.size(), stderr);
}

const char* KindName(u8 kind) {
  switch (kind) {
    case kBaseTranslated: return "base translated";
    case kModTranslated: return "mod translated";
    case kNative: return "native";
    default: return "unknown";
  }
}

// A priority of 0 means the default of the kind. A mod function that asks for 20000 therefore
// beats a native one with its default of 10000, while one that asks for nothing gets 100 and
// loses.
u32 EffectivePriority(const TranslatedFunctionInfo& info) {
  if (info.priority != 0) return info.priority;
  return info.kind == kNative ? 10000 : info.kind == kModTranslated ? 100 : 0;
}

// Settles equal priorities, as when a mod function asks for the native default of 10000.
int KindRank(u8 kind) { return kind == kNative ? 2 : kind == kModTranslated ? 1 : 0; }

// Compares priority, then kind, then tieKey. It is strict: on a complete tie the holder keeps the
// address.
bool Beats(const TranslatedFunctionInfo& challenger, const TranslatedFunctionInfo& holder) {
  const u32 priority = EffectivePriority(challenger), held = EffectivePriority(holder);
  if (priority != held) return priority > held;
  const int rank = KindRank(challenger.kind), heldRank = KindRank(holder.kind);
  if (rank != heldRank) return rank > heldRank;
  return challenger.tieKey > holder.tieKey;
}

u64 HostAddress(TranslatedFunction function) { return reinterpret_cast<u64>(function); }

// Enters a registration into the indices. True when it took the address from another.
bool IndexLocked(RegistryState& state, u64 index) {
  const TranslatedFunctionInfo& info = state.functions[index];
  state.addressEntries[info.guestAddress].push_back(index);
  if (info.hostEntry) state.hostIndex.push_back({HostAddress(info.hostEntry), index});
  // Inserts only at a free address; otherwise winner points to the present holder, which is left
  // alone unless the newcomer beats it.
  const auto [winner, first] = state.addressIndex.try_emplace(info.guestAddress, index);
  if (first || !Beats(info, state.functions[winner->second])) return false;
  winner->second = index;
  return true;
}

// Replays all registrations into empty indices, so it may run repeatedly. The caller must hold the
// mutex and the registry must not be frozen, since readers without a lock would see the indices
// change.
void RebuildIndicesLocked(RegistryState& state) {
  state.addressIndex.clear();
  state.addressEntries.clear();
  state.hostIndex.clear();
  state.dynamicRawEntries.clear();
  state.addressIndex.reserve(state.functions.size());
  state.addressEntries.reserve(state.functions.size());
  for (u64 index = 0; index < state.functions.size(); ++index) IndexLocked(state, index);
  // Stable, so functions that share a host address stay in order of registration.
  std::stable_sort(
      state.hostIndex.begin(), state.hostIndex.end(),
      [](const HostEntryRef& a, const HostEntryRef& b) { return a.hostAddress < b.hostAddress; });

  for (const auto& [address, index] : state.addressIndex) {
    const TranslatedFunctionInfo& info = state.functions[index];
    if (!info.invoke || !info.rawDispatchable) continue;
    // With a static table only native winners need a record here. The translated ones must be in
    // the table, which StaticTableFault verifies.
    if (state.table && info.kind != kNative) continue;
    state.dynamicRawEntries.push_back({address, info.invoke, info.fprSaveMask & kNonvolatileFprMask,
                                       static_cast<u8>(info.PreservesGprs() ? 1 : 0)});
  }
  // The hash map yields addresses in no useful order, and FindDispatchRecord needs them ascending.
  std::sort(state.dynamicRawEntries.begin(), state.dynamicRawEntries.end(),
            [](const RawDispatchRecord& a, const RawDispatchRecord& b) {
              return a.guestAddress < b.guestAddress;
            });
}

// What is wrong between the static table and the registrations; empty when nothing.
std::string StaticTableFault(const RegistryState& state) {
  const StaticIndirectDispatchTable& table = *state.table;
  if (!table.profileName || !table.segments || !table.entries || table.entryCount == 0) {
    return "Invalid generated indirect dispatch table";
  }
  for (u64 i = 0; i < table.entryCount; ++i) {
    const RawDispatchRecord& entry = table.entries[i];
    const bool ascends = i == 0 || entry.guestAddress > table.entries[i - 1].guestAddress;
    // Looking each entry up again tests the segments and pages as well: they must lead to this
    // very entry. Strict ascent also rules out two entries for one address.
    if (entry.guestAddress % 4 != 0 || !entry.hostFunction || !ascends ||
        FindInStaticDispatchTable(&table, entry.guestAddress) != &entry) {
      return fmt::format("Malformed generated indirect dispatch entry {} for profile '{}'", i,
                         table.profileName);
    }
    const auto winner = state.addressIndex.find(entry.guestAddress);
    if (winner == state.addressIndex.end()) {
      return fmt::format(
          "Generated indirect dispatch target 0x{:x} is not registered for profile '{}'",
          entry.guestAddress, table.profileName);
    }
    const TranslatedFunctionInfo& info = state.functions[winner->second];
    // Raw lookups ask the static table first, so an entry left where a native function won would
    // hide that function. The host function and the save mask must match the winner's too.
    if (info.kind == kNative || info.invoke != entry.hostFunction ||
        (info.fprSaveMask & kNonvolatileFprMask) != entry.fprSaveMask || entry.preserveGprs == 1) {
      return fmt::format("Stale generated indirect dispatch winner at 0x{:x} for profile '{}'",
                         entry.guestAddress, table.profileName);
    }
  }
  // The opposite direction: a translated winner that the table lacks would be found by no raw
  // lookup, because the dynamic records leave it out as well.
  for (const auto& [address, index] : state.addressIndex) {
    const TranslatedFunctionInfo& info = state.functions[index];
    const bool translated = info.kind == kBaseTranslated || info.kind == kModTranslated;
    if (translated && info.invoke && !FindInStaticDispatchTable(&table, address)) {
      return fmt::format("Generated indirect dispatch profile '{}' omits translated winner 0x{:x}",
                         table.profileName, address);
    }
  }
  return {};
}

// Must be called without the registry's mutex: the report of the abort reads the registry.
[[noreturn]] void Refuse(const std::string& line, const char* title, const char* text) {
  LogRuntime(line);
  AbortWithReport(title, text);
}

}  // namespace

void RegisterBulkTranslatedFunctions(const BulkTranslatedFunctionRecord* records, u64 count) {
  for (u64 i = 0; i < count; ++i) {
    const BulkTranslatedFunctionRecord& record = records[i];
    // Each record passes through the same duplicate and priority rules as a single registration. A
    // null name becomes empty, and noFprSave overrides whatever mask the record carries.
    TranslatedFunctionRegistry::Register({
        .guestAddress = record.guestAddress,
        .name = record.name ? record.name : "",
        .tieKey = record.tieKey,
        .priority = record.priority,
        .fprSaveMask = record.noFprSave ? 0 : record.fprSaveMask & kNonvolatileFprMask,
        .hostEntry = record.hostFunction,
        .invoke = record.hostFunction,
        .rawDispatchable = record.rawDispatchable,
        .kind = record.kind,
    });
  }
}

void TranslatedFunctionRegistry::Register(TranslatedFunctionInfo info) {
  RegistryState& state = Registry();
  // A unique_lock, so that it can be released before Refuse.
  std::unique_lock lock(state.mutex);
  if (state.frozen) {
    lock.unlock();
    Refuse(
        fmt::format("ERROR: Attempted to register function after registry was finalized: 0x{:x} "
                    "'{}'",
                    info.guestAddress, info.name),
        "translated function registration failed",
        "A translated function was registered after guest execution had already been finalized.");
  }
  // Filled in before the comparison below, so that a native function with 0 and one with an
  // explicit 10000 count as equal.
  info.priority = EffectivePriority(info);
  if (const auto others = state.addressEntries.find(info.guestAddress);
      others != state.addressEntries.end()) {
    // Looks at all registrations for the address, not only the winner, so a repeated loser is
    // recognised too. The first one stays and the repeat is dropped.
    for (const u64 index : others->second) {
      const TranslatedFunctionInfo& other = state.functions[index];
      if (other.kind == info.kind && other.priority == info.priority &&
          other.tieKey == info.tieKey) {
        LogRuntime(fmt::format("Duplicate {} registration for {} (0x{:x}) ignored",
                               KindName(info.kind), info.name, info.guestAddress));
        return;
      }
    }
  }
  state.functions.push_back(info);
  // The new record must be in the deque before it is indexed, since IndexLocked reads it from
  // there.
  if (IndexLocked(state, state.functions.size() - 1)) ++state.priorityOverrides;
}

void RegisterStaticIndirectDispatchTable(const StaticIndirectDispatchTable* table) {
  RegistryState& state = Registry();
  std::unique_lock lock(state.mutex);
  if (state.frozen) {
    lock.unlock();
    Refuse("ERROR: Generated indirect dispatch table registered after finalization",
           "translated dispatch initialization failed",
           "A generated indirect-dispatch table was registered after the function "
           "registry was finalized.");
  }
  // Registering the same table again is harmless; a different one is refused.
  if (state.table && state.table != table) {
    lock.unlock();
    Refuse("ERROR: Multiple generated indirect dispatch profiles were linked",
           "translated dispatch initialization failed",
           "Multiple generated indirect-dispatch profiles were linked into the same "
           "product.");
  }
  state.table = table;
  // From here on FindRawByAddressPtrMiss can use the table, even before Finalize.
  g_publishedStaticIndirectDispatchTable = table;
}

// Further calls do nothing. If the table doesn't fit the registrations it throws with frozen still
// false, so lookupPublished_ stays false too.
void TranslatedFunctionRegistry::Finalize() {
  RegistryState& state = Registry();
  const std::scoped_lock lock(state.mutex);
  if (state.frozen) return;
  if (state.priorityOverrides != 0) {
    LogRuntime(fmt::format("{} registration(s) took over an address by priority",
                           state.priorityOverrides));
  }
  RebuildIndicesLocked(state);
  if (state.table) {
    const std::string fault = StaticTableFault(state);
    if (!fault.empty()) throw std::runtime_error("[runtime] " + fault);
  }
  // Must happen before the freeze, after which nothing may change.
  state.addressEntries = {};  // only registration needs it
  state.frozen = true;
  lookupPublished_ = true;
}

// The pointer stays valid after the lock is released, since records neither move nor get removed.
const TranslatedFunctionInfo* TranslatedFunctionRegistry::FindByAddressPtrSlow(u32 guestAddress) {
  RegistryState& state = Registry();
  std::unique_lock lock(state.mutex, std::defer_lock);
  // If the freeze happens between the test and the lock, the lock is merely unnecessary.
  if (!state.frozen) lock.lock();
  const auto winner = state.addressIndex.find(guestAddress);
  return winner == state.addressIndex.end() ? nullptr : &state.functions[winner->second];
}

const RawDispatchRecord* TranslatedFunctionRegistry::FindRawByAddressPtrSlow(u32 guestAddress) {
  const RegistryState& state = Registry();
  // The dynamic records are settled only by Finalize, so there is no answer before it.
  if (!state.frozen) return nullptr;
  if (const RawDispatchRecord* record = FindInStaticDispatchTable(state.table, guestAddress)) {
    return record;
  }
  return FindDispatchRecord(state.dynamicRawEntries.data(), state.dynamicRawEntries.size(),
                            guestAddress);
}

const RawDispatchRecord* TranslatedFunctionRegistry::FindRawByAddressPtrMiss(
    u32 guestAddress, IndirectRawDispatchMemoEntry& slot) {
  const RawDispatchRecord* record =
      FindInStaticDispatchTable(g_publishedStaticIndirectDispatchTable, guestAddress);
  if (!record) record = FindRawByAddressPtrSlow(guestAddress);
  // A failed lookup is stored as well, as a null record for this address.
  slot = {1, guestAddress, record};
  return record;
}

// Finds the registration with the highest start at or below the address. It returns a copy, so the
// caller needs no lock.
std::optional<TranslatedFunctionInfo> FindTranslatedFunctionByHostAddress(u64 hostAddress) {
  // A function's size is unknown; the last one is taken to be no larger than this.
  constexpr u64 kLastFunctionSize = 0x40000;

  RegistryState& state = Registry();
  std::unique_lock lock(state.mutex, std::defer_lock);
  if (!state.frozen) {
    lock.lock();
    // Registrations since the last rebuild sit unsorted at the end of hostIndex, and the binary
    // search below needs order.
    RebuildIndicesLocked(state);
  }
  const auto next = std::upper_bound(
      state.hostIndex.begin(), state.hostIndex.end(), hostAddress,
      [](u64 address, const HostEntryRef& entry) { return address < entry.hostAddress; });
  if (next == state.hostIndex.begin()) return std::nullopt;
  // next is the first start above the address, so the entry before it is the candidate. With
  // starts 0x1000 and 0x2000, address 0x1FFF belongs to the first; 0x42000 lies 0x40000 past the
  // last and finds nothing.
  const HostEntryRef& entry = *(next - 1);
  if (next == state.hostIndex.end() && hostAddress - entry.hostAddress >= kLastFunctionSize) {
    return std::nullopt;
  }
  return state.functions[entry.index];
}

// Scans all registrations, since none of the indices is sorted by guest address. Among several at
// the same address the earliest registered is returned, which need not be the winner.
std::optional<TranslatedFunctionInfo> FindNearestTranslatedFunction(u32 guestAddress) {
  RegistryState& state = Registry();
  std::unique_lock lock(state.mutex, std::defer_lock);
  if (!state.frozen) lock.lock();
  const TranslatedFunctionInfo* nearest = nullptr;
  for (const TranslatedFunctionInfo& info : state.functions) {
    if (info.guestAddress > guestAddress) continue;
    if (!nearest || info.guestAddress > nearest->guestAddress) nearest = &info;
  }
  return nearest ? std::optional(*nearest) : std::nullopt;
}
