// What the input room asks of the system's mouse cursor. Main thread.
#pragma once

#include <optional>

#include "platform/types.h"

class HostCursor {
 public:
  struct Size {
    f32 width, height;
  };
  struct Place {
    f32 x, y;
  };

  virtual ~HostCursor() = default;

  // Both in the units of mouse events. Nothing: there is no such window.
  virtual std::optional<Size> WindowSize(u32 window) = 0;
  // Nothing: the cursor is elsewhere.
  virtual std::optional<Place> PlaceIn(u32 window) = 0;

  // Hides the cursor and keeps it in the window; mouse events then tell movements without end.
  // False when the system refuses.
  virtual bool Catch(u32 window) = 0;
  // Shows it again, where it was caught.
  virtual void Release() = 0;
};

HostCursor& Cursor();
// For tests; null puts the system's cursor back.
void ReplaceCursor(HostCursor* cursor);
