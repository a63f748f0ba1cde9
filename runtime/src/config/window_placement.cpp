#include "config/window_placement.h"

#include "config/user_config.h"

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
  RuntimeUserConfig& config = RuntimeConfigFile::Get();
  if (sizeDirty && width > 0 && height > 0) {
    config.window_width.Set(static_cast<u32>(width));
    config.window_height.Set(static_cast<u32>(height));
  }
  if (positionDirty) {
    config.window_x.Set(x);
    config.window_y.Set(y);
  }
  positionDirty = false;
  sizeDirty = false;
}

}  // namespace WindowPlacementPersistence
