/*
 * Compares each reported place and size with the last one and marks real changes, which Flush()
 * hands to the settings after a quiet time. Position and size are tracked apart but share one
 * clock, so moving the window also delays a new size.
 */
#include "config/window_placement.h"

#include <optional>
#include <utility>

#include "config/user_config.h"

namespace WindowPlacementPersistence {
namespace {

using Clock = std::chrono::steady_clock;

Clock::time_point g_changedAt;
Clock::time_point g_openUntil;

// Two numbers that belong together.
template <typename Number>
class Tracked {
 public:
  // The first pair is only a starting point, and so is whatever comes before g_openUntil.
  // NoteOpened() must therefore set that time before it notes anything, or reopening would count
  // as the player's change.
  void Note(Number first, Number second) {
    const std::pair now(first, second);
    if (last_ == now) return;
    if (last_ && Clock::now() >= g_openUntil) {
      changed_ = true;
      g_changedAt = Clock::now();
    }
    last_ = now;
  }
  bool IsChanged() const { return changed_; }
  void Write(Setting<Number>& first, Setting<Number>& second) {
    // Clears the mark as it tests it, so each change is written once. A mark implies that last_ is
    // set.
    if (!std::exchange(changed_, false)) return;
    first.Set(last_->first);
    second.Set(last_->second);
  }

 private:
  std::optional<std::pair<Number, Number>> last_;
  bool changed_ = false;
};
Tracked<s32> g_position;
Tracked<u32> g_size;

}  // namespace

void NoteOpened(s32 x, s32 y, u32 width, u32 height) {
  g_openUntil = Clock::now() + kOpeningTime;
  g_position.Note(x, y);
  g_size.Note(width, height);
}

void NoteMoved(s32 x, s32 y) { g_position.Note(x, y); }

void NoteResized(u32 width, u32 height) {
  if (width != 0 && height != 0) g_size.Note(width, height);  // a minimised window may have none
}

void Flush(bool force) {
  if (!g_position.IsChanged() && !g_size.IsChanged()) return;
  if (!force && Clock::now() - g_changedAt < kQuietTime) return;
  RuntimeUserConfig& config = RuntimeConfigFile::Get();
  g_size.Write(config.window_width, config.window_height);
  g_position.Write(config.window_x, config.window_y);
}

}  // namespace WindowPlacementPersistence
