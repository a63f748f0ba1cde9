// The game's main loop: one step of the rules and one picture for each retrace.
#include <algorithm>

#include "disc_files.h"
#include "game_state.h"
#include "guest_system.h"
#include "module_loader.h"
#include "result_block.h"
#include "sample_calls.h"

namespace {

void LoadModule(CpuContext* c, u32 file, u32 place) {
  r(3) = file;
  r(4) = place;
  CALL(80012670);
}

// The title's module has done its work once the first round begins.
void LeaveTitle(CpuContext* c) {
  r(3) = Module::kNearPlace;
  CALL(80012680);
}

}  // namespace

// r3 = 1: there is a picture, 2: with the whole garden; 0: only time passes
G(80012190) {
  const Frame frame(c, 0x20);
  const u32 picture = r(3);
  const u32 last = Option(c, kFramesOption);
  const u32 autopilot = Option(c, kAutopilotOption);

  CALL(800126A0);
  const u32 wide = r(3);
  CALL(80012620);
  r(4) = wide;
  CALL(80012508);
  if (picture != 0) CALL(80012200);
  if (picture == 2) CALL(80012400);

  bool title = lw(Disc::kAssetsLoaded) != 0;
  if (title) {
    LoadModule(c, kCometsName, Module::kFarPlace);
    LoadModule(c, kTitleName, Module::kNearPlace);
  }

  u32 retrace = lw(kRetraceCount);
  while (last == 0 || lw(Result::kFrames) < last) {
    // A slow frame makes the next step longer, so that the game keeps its speed. The autopilot's
    // steps are all alike, and so are its games.
    const u32 now = lw(kRetraceCount);
    r(3) = autopilot != 0 ? 1 : std::clamp(now - retrace, 1u, 4u);
    r(4) = autopilot;
    retrace = now;
    CALL(80012510);
    if (title && Game::phase != Game::kTitle) {
      title = false;
      LeaveTitle(c);
    }
    if (picture != 0) {
      r(3) = picture - 1;
      CALL(80012240);
      CALL(80012230);
    } else {
      r(3) = kRetraceQueue;
      CALL(80012130);
    }
    // Not before: whoever made the first picture had no time for the music.
    if (lw(Result::kFrames) == 0) CALL(80012350);
    sw(Result::kFrames, lw(Result::kFrames) + 1);
  }
}
