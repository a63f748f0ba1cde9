// The game smooths its pointer against a trembling hand, which a mouse doesn't have.
#include <iostream>

#include "config/user_config.h"
#include "diagnostics/trace_budget.h"
#include "input/game_memory.h"
#include "input_hooks.h"

namespace {

constexpr u32 kPointerFilters[] = {0xC54, 0xC68};

// Decided at the first call and kept: a setting changed later has no effect until the program
// restarts.
bool BypassEnabled() {
  static const bool enabled =
      RuntimeConfigFile::KelvaneKeyboardMouseMode() && RuntimeConfigFile::Get().raw_pointer.Value();
  return enabled;
}

// The object's address is read anew each time, as the game may replace the object. An unreadable
// or null pointer matches nothing.
bool IsPointerFilter(u32 filter) {
  const u32 object = TryRead<u32>(kGame.pointerObject.address).value_or(0);
  if (object == 0 || !Memory::Contains(filter, 4)) return false;
  return filter == object + kPointerFilters[0] || filter == object + kPointerFilters[1];
}

}  // namespace

// Runs after the game's filter and puts the unsmoothed input into floating-point register 1, where
// PowerPC functions return their result.
void KelvanePointerFilterAfter(CpuContext* context, u32 filter, f64 unfiltered) noexcept {
  try {
    if (!BypassEnabled() || !IsPointerFilter(filter)) return;
    SetFprDouble(*context, 1, unfiltered);
    static TraceBudget trace(2);
    if (trace.Take()) {
      std::cerr << "[runtime] [kelvane-raw-pointer] bypassing the game's pointer smoothing"
                << std::endl;
    }
  } catch (...) {  // the game's result stands
  }
}
