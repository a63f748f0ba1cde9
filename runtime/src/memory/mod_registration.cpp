/*
 * Collects what mods ask for and hands it to the runtime later. All requests end up in one
 * process-wide Registrations object, reached through State() and written under its mutex.
 * Initialisers wait in two lists that RunOnce works off, each list at most once. The other
 * requests are plain data, which the getters return by reference and without the lock, so they
 * must be read only once registration is over.
 */
#include "memory/mod_registration.h"

#include <algorithm>
#include <cstdio>
#include <mutex>

#include "config/config_places.h"

namespace RecompMod {
namespace {

// Once ran is set, the list is never run again, and functions added later stay in it uncalled.
struct InitializerList {
  std::vector<void (*)()> functions;
  bool ran = false;
};

// Registration may run in static initialisers of any file, hence the function-local static.
struct Registrations {
  std::mutex mutex;  // guards all below; never held while an initialiser runs
  InitializerList memory;
  InitializerList postRel;
  std::vector<std::filesystem::path> overlayRoots;
  std::string riivolutionXml;
  std::vector<RiivolutionOptionSelection> selections;
  std::vector<MemoryReservation> reservations;
};

// Allocated and never freed, so it still exists while other static objects are being destroyed.
Registrations& State() {
  static Registrations& state = *new Registrations;
  return state;
}

// Duplicates aren't looked for: a function that is registered twice stands in the list twice.
void Add(InitializerList& list, void (*initializer)()) {
  if (initializer == nullptr) return;
  const std::lock_guard lock(State().mutex);
  list.functions.push_back(initializer);
}

void RunOnce(InitializerList& list, const char* kind) {
  std::vector<void (*)()> functions;
  {
    // The list is copied under the lock and run outside it. An initialiser that registers
    // something takes the same mutex, which isn't recursive, and would otherwise block itself.
    // Setting ran here, before the first call, also makes a nested or concurrent call return at
    // once.
    const std::lock_guard lock(State().mutex);
    if (list.ran) return;
    list.ran = true;
    functions = list.functions;
  }
  for (void (*initializer)() : functions) initializer();
  if (!functions.empty()) {
    std::fprintf(stderr, "[mod] Ran %zu recomp mod %s initializer(s)\n", functions.size(), kind);
  }
}

// Keeps the first of equal entries and the order of registration. For reservations equality
// includes the label, so the same range under another label is a second entry.
template <typename T>
void AddUnlessKnown(std::vector<T>& list, T value) {
  if (std::find(list.begin(), list.end(), value) == list.end()) list.push_back(std::move(value));
}

}  // namespace

void RegisterMemoryInitializer(void (*initializer)()) { Add(State().memory, initializer); }
void RegisterPostRelInitializer(void (*initializer)()) { Add(State().postRel, initializer); }
void RunMemoryInitializers() { RunOnce(State().memory, "memory"); }
void RunPostRelInitializers() { RunOnce(State().postRel, "post-REL"); }

void RegisterDvdOverlayRoot(const std::string& path) {
  if (path.empty()) return;
  const std::filesystem::path base =
      RuntimeConfigFile::ExecutableDirectory().value_or(std::filesystem::current_path());
  // Resolved before the comparison, so that two spellings which resolve to the same path count as
  // one.
  const std::filesystem::path resolved = RuntimeConfigFile::ResolveRelativeTo(base, path);
  const std::lock_guard lock(State().mutex);
  AddUnlessKnown(State().overlayRoots, resolved);
}
const std::vector<std::filesystem::path>& DvdOverlayRoots() { return State().overlayRoots; }

void RegisterRiivolutionXml(const char* path) {
  // An empty path doesn't clear an earlier one.
  if (path == nullptr || *path == '\0') return;
  const std::lock_guard lock(State().mutex);
  State().riivolutionXml = path;
}
const std::string& RiivolutionXml() { return State().riivolutionXml; }

void RegisterRiivolutionOption(const char* option, const char* choice, u32 value) {
  if (choice == nullptr || *choice == '\0') return;
  const std::string name = option == nullptr ? "" : option;
  const std::lock_guard lock(State().mutex);
  for (RiivolutionOptionSelection& selection : State().selections) {
    // Option and choice together are the key. Registering ("A", "B", 1) and then ("A", "B", 2)
    // leaves one entry with value 2, while ("A", "C", 1) adds another.
    if (selection.option != name || selection.choice != choice) continue;
    selection.value = value;
    return;
  }
  State().selections.push_back({name, choice, value});
}
const std::vector<RiivolutionOptionSelection>& RiivolutionOptionSelections() {
  return State().selections;
}

void RegisterMemoryReservation(u32 start, u32 end, const std::string& label) {
  // As end is exclusive, start == end is an empty range and is dropped too. Overlapping ranges are
  // kept as they are, not merged.
  if (start >= end) return;
  const std::lock_guard lock(State().mutex);
  AddUnlessKnown(State().reservations, MemoryReservation{start, end, label});
}
const std::vector<MemoryReservation>& MemoryReservations() { return State().reservations; }

}  // namespace RecompMod
