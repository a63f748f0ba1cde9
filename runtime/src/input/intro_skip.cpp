#include "input/intro_skip.h"

#include <iostream>

#include "config/user_config.h"
#include "disc/dvd_services.h"
#include "input/kpad_sample.h"
#include "platform/precise_sleep.h"

namespace {

enum IntroState : u32 { kBeforeVideo, kVideo, kVideoEnded };
constexpr const char* kStateNames[] = {"before-video", "video", "video-ended"};

// A game that never shows its intro doesn't get its A button pressed for ever.
constexpr f64 kLongestWait = 90;

}  // namespace

u32 SkipIntroButtons(u32 retrace) {
  static const bool enabled = RuntimeConfigFile::Get().skip_intro.Value();
  if (!enabled) return 0;
  static const s64 start = platform::SteadyNanos();
  static u32 lastState = ~0u;
  const f64 seconds = static_cast<f64>(platform::SteadyNanos() - start) * 1e-9;
  const u32 state = KelvaneIntroVideoState();
  if (state != lastState) {
    lastState = state;
    std::cerr << "[runtime] [kelvane-skip-intro] state=" << kStateNames[state] << " t=" << seconds
              << "s" << std::endl;
  }
  const bool active = state == kVideo || (state == kBeforeVideo && seconds < kLongestWait);
  // The game acts on presses, so the button goes down and up every eight retraces.
  return active && (retrace & 8) == 0 ? u32{WiiRemoteInput::kA} : 0;
}
