// What the retrace clock, frame presentation and the command decoder know of the console's picture:
// when the next retrace is due, and which frame buffers hold something new to show.
#pragma once

#include <mutex>
#include <unordered_map>

#include "platform/types.h"

namespace KelvaneXfbReady {

// Which of the game's frame buffers hold a finished picture that was not shown yet. Every copy into
// a buffer gets a new generation, so a picture that arrives while its predecessor is being shown
// stays ready.
class Tracker {
 public:
  void Announce(u32 frameBuffer, u64 generation) { ready_[frameBuffer] = generation; }
  u64 Generation(u32 frameBuffer) const {  // 0: not ready
    const auto found = ready_.find(frameBuffer);
    return found == ready_.end() ? 0 : found->second;
  }
  void Presented(u32 frameBuffer, u64 generation) {
    const auto found = ready_.find(frameBuffer);
    if (found != ready_.end() && found->second == generation) ready_.erase(found);
  }

 private:
  std::unordered_map<u32, u64> ready_;
};

}  // namespace KelvaneXfbReady

struct ViState {
  // The clock's own.
  bool started = false;
  u32 retraceCount = 0;
  s64 lastRetrace = 0;  // steady nanoseconds
  s64 retracePeriodUs = 16'666;

  // Presentation's.
  KelvaneXfbReady::Tracker xfbReady;
  u64 readyGeneration = 0;  // the last one handed out
  u32 selectedXfb = 0;      // the frame buffer chosen for the next picture, by guest address
  u64 selectedXfbGeneration = 0;

  s64 NextDue() const { return lastRetrace + retracePeriodUs * 1000; }
};

// Copies are announced from the threads that decode graphics commands. Never held while guest code
// runs, while sleeping, or while a lock of the graphics consumer is taken.
extern std::mutex g_viMutex;
extern ViState g_vi;  // under g_viMutex

// A display copy into this frame buffer is finished. The decoding thread.
void VI_HLE_SetXfbReady(u32 frameBuffer);
// The same copy once more, for a player who wants it shown at once.
void VI_HLE_NoteKelvaneXfbCopied(u32 frameBuffer);
// The newest copy noted since the last call; 0: none. Main thread.
u32 TakeNotedCopy();
