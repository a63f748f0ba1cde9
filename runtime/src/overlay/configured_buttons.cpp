/*
 * Carries the button texts of the config over to the pad library, port by port.
 * ApplyConfiguredMappings compares the controller on each port with the one it saw last and works
 * only where that differs, so repeated calls cost little. A text changed in the config alone
 * therefore has no effect until the controller changes or ForgetConfiguredControllers clears the
 * memory.
 */
#include "overlay/configured_buttons.h"

#include <array>
#include <iostream>
#include <limits>

#include "config/user_config.h"
#include "input/wii_remote_input.h"
#include "overlay/native_binding_text.h"
#include "pad.h"

namespace settings_overlay {
namespace {

// Differs from each index and from -1 for an empty port, so the first comparison finds a change on
// every port.
constexpr s32 kNeverApplied = std::numeric_limits<s32>::min();

// By port: the controller that has its buttons; -1: nobody was there.
std::array<s32, kPadPorts> g_configuredControllerIndices{kNeverApplied, kNeverApplied,
                                                         kNeverApplied, kNeverApplied};

const ControllerNames::NativeButtonItem* Find(const ControllerNames::GameCubeButton& button,
                                              const std::string& text, const char* which) {
  const ControllerNames::NativeButtonItem* item = ControllerNames::FindNativeButton(text);
  if (!item) {
    std::cerr << "[runtime-config] Unknown controller." << button.configKey << which << text << "'"
              << std::endl;
  }
  return item;
}

// An unknown primary name leaves the primary button as it is. The alternate is written in any
// case: an empty or unknown one clears it.
void ApplyButton(s32 port, const ControllerNames::GameCubeButton& button, const std::string& text) {
  const ControllerBindingPair binding = SplitBinding(text);
  if (const auto* item = Find(button, binding.primary, " button '")) {
    PADSetButtonMapping(port,
                        {ConfiguredNativeButton(item->code, binding.primary), button.padButton});
  }
  u32 alternate = PAD_NATIVE_NONE;
  if (!binding.alternate.empty()) {
    if (const auto* item = Find(button, binding.alternate, " secondary button '")) {
      alternate = ConfiguredNativeButton(item->code, binding.alternate);
    }
  }
  PADSetAltButtonMapping(port, {alternate, button.padButton});
}

// The console's own pads keep their layout.
bool TakesButtons(u32 port) {
  if (WiiRemoteInput::KindForPort(port) == WiiRemoteInput::Kind::WiiUPro) return false;
  u32 count = 0;
  return PADGetButtonMappings(static_cast<s32>(port), &count) && count == kPadButtonSlots;
}

}  // namespace

void ApplyConfiguredMappings() {
  for (u32 port = 0; port < kPadPorts; ++port) {
    const s32 index = PADGetIndexForPort(static_cast<s32>(port));
    if (index == g_configuredControllerIndices[port]) continue;
    // Remembered before the checks below, so a port that takes no buttons isn't examined again at
    // each call.
    g_configuredControllerIndices[port] = index;
    if (index < 0 || !TakesButtons(port)) continue;
    for (size_t i = 0; i < ControllerNames::kGameCubeButtons.size(); ++i) {
      const auto text = RuntimeConfigFile::Get().controller_buttons[i].Stored();
      if (text) ApplyButton(static_cast<s32>(port), ControllerNames::kGameCubeButtons[i], *text);
    }
  }
}

void ForgetConfiguredControllers() { g_configuredControllerIndices.fill(kNeverApplied); }

}  // namespace settings_overlay
