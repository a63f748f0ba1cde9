/*
 * Lays guest memory out at one fixed host address and decides what a fault in it means. Initialize
 * reserves the space, creates the stores and maps each region as a view of one, so that mirrors
 * show the same bytes. Pages of deferred ranges are closed, and pages wholly inside guest code are
 * read-only. A touch of these ends up in HandleAccessViolation, which has the bytes produced or
 * the store checked. One mutex guards the lists; the fault path lets go of it before it calls
 * producers, checks or reports.
 */
#include "memory/flat_address_space.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <map>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <string>
#include <system_error>
#include <utility>

#include "guest_access.h"
#include "guest_memory.h"
#include "memory/executable_ranges.h"
#include "memory/flat_fault_report.h"
#include "platform/address_space.h"
#include "platform/fault_signals.h"

namespace GuestFlat {
namespace {

using platform::PageAccess;

constexpr u64 kGuestSpace = u64{1} << 32;
constexpr u64 kMapUnit = 0x10000;
// One unit more than the guest can address: an access at the very end may run over.
constexpr u64 kReservedSize = kGuestSpace + kMapUnit;
constexpr u64 kPage = 0x1000;

// A value that is already a multiple stays as it is: with a unit of 0x1000, 0x2000 stays 0x2000
// and 0x2001 becomes 0x3000.
u64 RoundUp(u64 value, u64 unit) { return (value + unit - 1) / unit * unit; }
u64 RoundDown(u64 value, u64 unit) { return value / unit * unit; }

struct MappedRegion {
  u64 base;
  u64 size;  // as requested
  u64 mappedSize;
  u8* host;  // of the first byte, in the view for host code
};

struct GuardedRange {
  u64 start;
  u64 end;  // exclusive

  bool operator==(const GuardedRange&) const = default;
  // Rounded outwards, since protection works on whole pages: 0x80001800 to 0x80002100 covers the
  // pages from 0x80001000 up to 0x80003000.
  u64 FirstPage() const { return RoundDown(start, kPage); }
  u64 EndPage() const { return RoundUp(end, kPage); }
};

// The stores of a kind are one; memory of its own is told apart by its address.
using StoreKey = std::pair<BackingKind, u32>;
StoreKey KeyOf(const RegionRequest& request) {
  return {request.kind, request.kind == BackingKind::Own ? request.base : 0};
}
u64 OffsetInStore(const RegionRequest& request) {
  switch (request.kind) {
    // The mask takes off the bits that tell the windows apart: 0x80010000 and 0xC0010000 both give
    // 0x10000, and so show the same bytes of the store. It drops the lower 16 bits as well, which
    // CreateStores requires to be zero.
    case BackingKind::Mem1: return request.base & 0x01FF0000;
    case BackingKind::Mem2: return request.base & 0x0FFF0000;
    case BackingKind::Own: break;
  }
  return 0;
}

struct FlatState {
  std::mutex mutex;  // guards all below but the atomics
  std::unique_ptr<platform::AddressReservation> reservation;
  std::map<StoreKey, std::unique_ptr<platform::SharedStore>> stores;
  std::vector<RegionRequest> requests;
  std::vector<MappedRegion> regions;
  std::vector<GuardedRange> deferredRanges;
  std::vector<GuardedRange> executableRanges;
  // One bit for each of the 0x100000 pages, set while the page is closed to writes because it
  // holds guest code.
  std::vector<bool> readOnlyPages = std::vector<bool>(kGuestSpace / kPage);

  // Atomic, because IsActive, Counters and the start of HandleAccessViolation read them without
  // the mutex.
  std::atomic<bool> active{false};
  std::atomic<u32> registerFaults{0};
  std::atomic<u32> deferredMaterialisations{0};
  std::atomic<u32> guardFaults{0};
  std::atomic<bool> summaryLogged{false};
};

// Never destroyed: faults are decided until the process is gone.
FlatState& State() {
  static FlatState& state = *new FlatState;
  return state;
}

std::string ErrnoText(const std::system_error& error) {
  return "(errno=" + std::to_string(error.code().value()) + ")";
}

// ---- Page protection. All need the mutex.

// Refuses what isn't memory: the reserved addresses around it must never become accessible.
bool SetAccess(FlatState& state, u64 start, u64 size, PageAccess access) {
  // The whole span has to lie in one region; one that runs across two neighbours is refused.
  const bool mapped =
      std::any_of(state.regions.begin(), state.regions.end(), [&](const MappedRegion& region) {
        return start >= region.base && start + size <= region.base + region.mappedSize;
      });
  return mapped && state.reservation->Protect(start, size, access);
}

void ProtectExecutablePages(FlatState& state) {
  if (!state.reservation) return;
  for (const GuardedRange& range : state.executableRanges) {
    // Rounded inwards, so that data which shares a page with code stays writable. For 0x80004100
    // to 0x80006800 only the page at 0x80005000 becomes read-only.
    const u64 end = RoundDown(range.end, kPage);
    for (u64 page = RoundUp(range.start, kPage); page < end; page += kPage) {
      if (state.readOnlyPages[page / kPage]) continue;
      // Noted only if the protection took effect. A page that isn't mapped stays unmarked and is
      // tried again at the next call.
      if (SetAccess(state, page, kPage, PageAccess::Read)) state.readOnlyPages[page / kPage] = true;
    }
  }
}

// Opens the pages of a range that is produced now. Other ranges may share its first and last
// page: those stay closed, and guest code stays read-only.
void OpenDeferredPages(FlatState& state, const GuardedRange& range) {
  // The range must be out of deferredRanges already. Otherwise its own entry would count as
  // another range and keep the pages closed.
  for (u64 page = range.FirstPage(); page < range.EndPage(); page += kPage) {
    const bool shared = std::any_of(
        state.deferredRanges.begin(), state.deferredRanges.end(),
        [&](const GuardedRange& other) { return other.start < page + kPage && page < other.end; });
    if (shared) continue;
    (void)SetAccess(state, page, kPage,
                    state.readOnlyPages[page / kPage] ? PageAccess::Read : PageAccess::ReadWrite);
  }
}

// ---- Set-up. Needs the mutex.

void ClearAgain(FlatState& state, const std::vector<RegionRequest>& requests) {
  if (requests != state.requests) {
    throw std::runtime_error(
        "The flat guest address space is mapped once per process; a second Memory::Init requested "
        "a different region layout. Restart the process instead of remapping.");
  }
  // All are taken out at once, so none of them keeps a page closed that it shares with another.
  const std::vector<GuardedRange> deferred = std::exchange(state.deferredRanges, {});
  for (const GuardedRange& range : deferred) OpenDeferredPages(state, range);
  for (const auto& [key, store] : state.stores) store->Clear();
  ProtectExecutablePages(state);
}

std::unique_ptr<platform::AddressReservation> Reserve() {
  try {
    return std::make_unique<platform::AddressReservation>(Guest::kFlatBase, kReservedSize);
  } catch (const std::system_error& error) {
    throw std::runtime_error(
        "Unable to reserve the 4 GiB flat guest address space at 0x100000000000 " +
        ErrnoText(error) +
        ". The translated code addresses guest memory through this fixed base, so it cannot fall "
        "back to another one. Something else in this process reserved the 16 TiB region first - a "
        "preloaded library, an overlay or a debugging tool is the usual cause.");
  }
}

void CreateStores(FlatState& state, const std::vector<RegionRequest>& requests) {
  // Collects the furthest end for each store first, then creates each store once. Two mirrors with
  // 0x01800000 bytes at 0x80000000 and 0xC0000000 lead to a single store of 0x01800000 bytes.
  std::map<StoreKey, u64> sizes;
  for (const RegionRequest& request : requests) {
    if (request.size == 0) continue;
    if (request.base % kMapUnit != 0) {
      char text[120];
      std::snprintf(text, sizeof text,
                    "Guest region base 0x%x is not 64 KiB aligned; the flat mapping cannot place "
                    "it.",
                    request.base);
      throw std::runtime_error(text);
    }
    u64& size = sizes[KeyOf(request)];
    size = std::max(size, RoundUp(OffsetInStore(request) + request.size, kMapUnit));
  }
  for (const auto& [key, size] : sizes) {
    try {
      state.stores[key] = std::make_unique<platform::SharedStore>(size);
    } catch (const std::system_error& error) {
      throw std::runtime_error("Creating the store for guest RAM failed " + ErrnoText(error));
    }
  }
}

void MapRegion(FlatState& state, const RegionRequest& request) {
  const platform::SharedStore& store = *state.stores.at(KeyOf(request));
  const u64 offset = OffsetInStore(request);
  // Whole units of 64 KiB, but not beyond the store's end. A request for 0x12345 bytes is mapped
  // with 0x20000, while the region also keeps the requested size, which HostPointer goes by.
  const u64 size = std::min(store.Size() - offset, RoundUp(request.size, kMapUnit));
  try {
    state.reservation->Map(request.base, store, offset, size);
  } catch (const std::system_error& error) {
    char text[120];
    std::snprintf(text, sizeof text,
                  "Unable to map guest region 0x%x (+0x%llx) into the flat reservation ",
                  request.base, static_cast<unsigned long long>(size));
    throw std::runtime_error(text + ErrnoText(error));
  }
  state.regions.push_back({request.base, request.size, size, store.Data() + offset});
}

// ---- Faults

bool ServeFault(const platform::FaultRecord& fault) {
  // A call of guest memory is no access by the guest: it has code of its own.
  return fault.memoryAccess && !fault.isCall &&
         HandleAccessViolation(reinterpret_cast<void*>(fault.accessedAddress), fault.isWrite);
}

// An exception can't leave a fault handler, so a failing producer is fatal here.
void ProduceDeferredRange(const GuardedRange& range, u32 address, bool isWrite) {
  try {
    // Asks for whole pages, so that ranges which share the first or last page are produced as
    // well. Those pages are still closed, and the access would fault again if only this range were
    // served.
    MemoryInline::ResolveDeferredReads(static_cast<u32>(range.FirstPage()),
                                       range.EndPage() - range.FirstPage());
  } catch (const std::exception& error) {
    ReportFatalGuestFault("deferred guest memory could not be produced", address, isWrite,
                          error.what());
  }
}

}  // namespace

void Initialize(const std::vector<RegionRequest>& requests) {
  FlatState& state = State();
  const std::lock_guard lock(state.mutex);
  // A later call keeps the mapping, for which the requests have to be the same as the first time.
  if (state.active) return ClearAgain(state, requests);

  try {
    state.reservation = Reserve();
    CreateStores(state, requests);
    for (const RegionRequest& request : requests) {
      if (request.size != 0) MapRegion(state, request);
    }
  } catch (...) {
    // Undoes a set-up that failed halfway, so that a later call can start from nothing. The
    // reservation goes before the stores that its views show.
    state.regions.clear();
    state.reservation.reset();
    state.stores.clear();
    throw;
  }
  ProtectExecutablePages(state);
  // Reached by the first successful call only, as later ones have returned above, so the servicer
  // is added once.
  platform::AddFaultServicer(ServeFault);

  state.requests = requests;
  // Set after the mapping is complete. Until then HandleAccessViolation turns every fault down.
  state.active = true;
  std::fprintf(stderr,
               "[memory] guest address space reserved at 0x100000000000 (%zu regions, %zu backing "
               "stores)\n",
               state.regions.size(), state.stores.size());
}

bool IsActive() { return State().active; }

u8* HostPointer(u32 address) {
  FlatState& state = State();
  const std::lock_guard lock(state.mutex);
  for (const MappedRegion& region : state.regions) {
    // Compares with the requested size, not the mapped one: the rest of the last unit has no host
    // pointer here.
    if (address >= region.base && address < region.base + region.size) {
      return region.host + (address - region.base);
    }
  }
  return nullptr;
}

FaultCounters Counters() {
  const FlatState& state = State();
  return {state.registerFaults, state.deferredMaterialisations, state.guardFaults, {0, 0}};
}

void ProtectDeferredRange(u32 start, u64 size) {
  FlatState& state = State();
  if (size == 0 || start + size > kGuestSpace) return;
  const std::lock_guard lock(state.mutex);
  if (!state.active) return;
  const GuardedRange range{start, start + size};
  // Goes on the list only if its pages could be closed, because a range whose pages stay open
  // causes no fault to serve.
  if (SetAccess(state, range.FirstPage(), range.EndPage() - range.FirstPage(), PageAccess::None)) {
    state.deferredRanges.push_back(range);
  }
}

void UnprotectDeferredRange(u32 start, u64 size) {
  FlatState& state = State();
  const std::lock_guard lock(state.mutex);
  const GuardedRange range{start, start + size};
  const auto found = std::find(state.deferredRanges.begin(), state.deferredRanges.end(), range);
  // Happens in normal running: after a fault, HandleAccessViolation has taken the range out before
  // ResolveDeferredReads gets here.
  if (found == state.deferredRanges.end()) return;
  state.deferredRanges.erase(found);
  OpenDeferredPages(state, range);
}

void RegisterExecutableRange(u32 start, u32 end) {
  if (start >= end) return;
  FlatState& state = State();
  const std::lock_guard lock(state.mutex);
  const GuardedRange range{start, end};
  auto& ranges = state.executableRanges;
  if (std::find(ranges.begin(), ranges.end(), range) == ranges.end()) ranges.push_back(range);
  // Before Initialize there is no reservation and this does nothing. The range stays on the list,
  // and Initialize protects it then.
  ProtectExecutablePages(state);
}

bool HandleAccessViolation(void* faultAddress, bool isWrite) {
  FlatState& state = State();
  // Unsigned, so an address below the base wraps round to a huge offset and fails the same test as
  // one beyond the guest's 4 GiB.
  const u64 offset = reinterpret_cast<u64>(faultAddress) - Guest::kFlatBase;
  if (!state.active || offset >= kGuestSpace) return false;
  const u32 address = static_cast<u32>(offset);

  std::unique_lock lock(state.mutex);
  const auto deferred = std::find_if(
      state.deferredRanges.begin(), state.deferredRanges.end(),
      [&](const GuardedRange& r) { return address >= r.FirstPage() && address < r.EndPage(); });
  if (deferred != state.deferredRanges.end()) {
    // A copy, because erasing the entry makes the iterator invalid.
    const GuardedRange range = *deferred;
    state.deferredRanges.erase(deferred);
    OpenDeferredPages(state, range);
    // ResolveDeferredReads calls UnprotectDeferredRange, which takes this mutex. If it were still
    // held, the thread would wait for itself.
    lock.unlock();
    ++state.deferredMaterialisations;
    ProduceDeferredRange(range, address, isWrite);
    return true;
  }

  const bool readOnly = state.readOnlyPages[address / kPage];
  // Released here, too, as neither a report nor the check of the store should run with the lists
  // locked.
  lock.unlock();
  if (!readOnly) {
    if (MemoryInline::IsRegisterWindow(address)) ++state.registerFaults;
    ReportForbiddenGuestAccess(address, isWrite);
  }

  ++state.guardFaults;
  // The fault tells neither the size nor the value of the store.
  RecompMod::HandleExecutableWrite(address, 1, 0);
  // The check came back, so the store may proceed, as when the game relocates its module. The page
  // is opened as a whole, and the store succeeds when the faulting instruction runs again.
  lock.lock();
  const u64 page = RoundDown(address, kPage);
  if (SetAccess(state, page, kPage, PageAccess::ReadWrite)) {
    // With the mark gone, the next ProtectExecutablePages closes the page again, and until then
    // OpenDeferredPages treats it as writable.
    state.readOnlyPages[page / kPage] = false;
  }
  return true;
}

void LogFaultSummary() {
  FlatState& state = State();
  // The exchange returns the previous value, so just one caller prints, even if several threads
  // arrive together.
  if (state.summaryLogged.exchange(true)) return;
  const FaultCounters counters = Counters();
  std::fprintf(stderr,
               "[memory] shutdown summary: no unmapped guest touches (efb=%u xguard=%u mmio=%u)\n",
               counters.deferredMaterialisations, counters.guardFaults, counters.registerFaults);
}

}  // namespace GuestFlat
