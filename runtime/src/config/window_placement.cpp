#include "config/window_placement.h"

#include "runtime_config.h"

namespace WindowPlacementPersistence {

s32 x = 0;
s32 y = 0;
s32 width = 0;
s32 height = 0;
bool positionDirty = false;
bool sizeDirty = false;
std::chrono::steady_clock::time_point changedAt;

void Flush(bool force) {
  if (!positionDirty && !sizeDirty) return;
  if (!force && std::chrono::steady_clock::now() - changedAt < kQuietTime) return;
  if (sizeDirty && width > 0 && height > 0) {
    RuntimeConfigFile::SetWindowSize(static_cast<u32>(width), static_cast<u32>(height));
  }
  if (positionDirty) RuntimeConfigFile::SetWindowPosition(x, y);
  positionDirty = false;
  sizeDirty = false;
}

}  // namespace WindowPlacementPersistence
