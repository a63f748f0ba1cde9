#include "overlay/input_block.h"

#include "input/input_blocked.h"
#include "input/keyboard_mouse.h"
#include "overlay/mapping_wizard.h"
#include "overlay/overlay_windows.h"
#include "overlay/rebind_capture.h"
#include "overlay/settings_overlay.h"
#include "pad.h"

namespace settings_overlay {
namespace {

u32 g_presentedFrame = 0;
u32 g_blockFromFrame = 0;

}  // namespace

void AdvancePresentedFrame() { ++g_presentedFrame; }

bool TakesInput() {
  return controller_mapping_wizard::IsActive() || RebindActive() || g_topBarVisible ||
         g_exitPromptOpen || g_kelvaneOptionsOpen;
}

void ApplyInputBlock() {
  const bool block = TakesInput() && g_presentedFrame >= g_blockFromFrame;
  PADBlockInput(block);
  // What is still held belonged to the overlay.
  if (!block && InputBindings::InputBlocked()) ForgetHeldKelvaneKeys();
  InputBindings::SetInputBlocked(block);
}

void LetGameSeeThisKey() {
  // Events come after a frame was counted, too: with the next one the game might not have looked.
  if (!InputBindings::InputBlocked()) g_blockFromFrame = g_presentedFrame + 2;
}

}  // namespace settings_overlay
