// How Config.toml writes which of a gamepad's controls is bound: "right_trigger@60,south" means the
// right trigger from 60 % on, or the lower face button.
#pragma once

#include <string>
#include <string_view>

#include "input/controller_names.h"

namespace settings_overlay {

// The row of this control, or that of "unmapped".
const ControllerNames::NativeButtonItem& NativeItem(u32 code);

// One control. What no control has for a code is "unmapped".
std::string NativeBindingConfig(u32 code);
// The code with the threshold that the text asks for; a malformed one changes nothing.
u32 ConfiguredNativeButton(u32 code, std::string_view text);

// The two controls of a button, without blanks around them.
struct ControllerBindingPair {
  std::string primary;
  std::string alternate;  // empty: none
};
ControllerBindingPair SplitBinding(std::string_view text);
// The text of both codes; the alternate one may be PAD_NATIVE_NONE.
std::string BindingText(u32 primary, u32 alternate);

inline bool IsAxisCode(u32 code) { return code >> 16 == 1; }
// Whether two codes mean the same control, whatever their thresholds.
inline bool SameControl(u32 a, u32 b) {
  const auto control = [](u32 code) { return IsAxisCode(code) ? code & ~0xFF00u : code; };
  return control(a) == control(b);
}

}  // namespace settings_overlay
