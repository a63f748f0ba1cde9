// What the files of this folder share. Nobody else includes it.
#pragma once

#include <SDL3/SDL_video.h>

#include <atomic>
#include <mutex>

#include "ochre/core/log.h"
#include "ochre/window/window.h"

namespace ochre::window {

inline constexpr Module Log{"ochre::window"};

struct WindowState {
  // Main thread only.
  SDL_Renderer* renderer = nullptr;
  OchreWindowSize syncedSize{};  // the one that the render targets were made for
  bool gotFocus = false;         // the window has had input focus once

  // Any thread.
  std::atomic<SDL_Window*> window{nullptr};
  std::atomic<bool> surfaceReady{true};
  std::atomic<bool> fullscreen{false};  // as asked for, or as the desktop has switched it since
  std::atomic<bool> nativeResizePending{false};
  std::atomic<u64> nativeSize{0};  // pixels: width in the high half; 0: not known
  std::atomic<f32> frameBufferScale{0};
  std::atomic<bool> aspectFit{true};
  std::atomic<bool> force169{false};
  std::atomic<bool> surfaceFill{false};

  std::mutex eventMutex;  // held by whoever takes or looks at the window's events, or ends them
  u64 eventsTaken = 0;    // under eventMutex: when the main thread last did, in SDL's milliseconds

  std::mutex mutex;
  OchreWindowSize seenSize{};  // under mutex: what the main thread read last, without fb sizes
  int presentAspectWidth = 0;  // under mutex; 0: not locked
  int presentAspectHeight = 0;
};
extern WindowState g_state;

}  // namespace ochre::window
