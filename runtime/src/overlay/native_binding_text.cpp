/*
 * Turns the codes of gamepad controls into the text of the settings file, and reads back the
 * threshold and the split between two controls. In an axis code the threshold in percent fills
 * bits 8 to 15, and NativeItem leaves it out when it looks for the row.
 */
#include "overlay/native_binding_text.h"

#include <algorithm>
#include <charconv>

#include "input/controller_names.h"
#include "pad.h"

namespace settings_overlay {
namespace {

std::string Trimmed(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t");
  if (first == std::string_view::npos) return {};
  return std::string(text.substr(first, text.find_last_not_of(" \t") - first + 1));
}

}  // namespace

const ControllerNames::NativeButtonItem& NativeItem(u32 code) {
  for (const ControllerNames::NativeButtonItem& item : ControllerNames::kNativeButtons) {
    if (SameControl(item.code, code)) return item;
  }
  return *ControllerNames::FindNativeButton("unmapped");
}

std::string NativeBindingConfig(u32 code) {
  std::string text = NativeItem(code).configName;
  if (IsAxisCode(code)) text += '@' + std::to_string(code >> 8 & 0xFF);
  return text;
}

u32 ConfiguredNativeButton(u32 code, std::string_view text) {
  const size_t at = text.find('@');
  if (!IsAxisCode(code) || at == std::string_view::npos) return code;
  const std::string_view digits = text.substr(at + 1);
  u32 threshold = 0;
  const auto [end, error] =
      std::from_chars(digits.data(), digits.data() + digits.size(), threshold);
  const bool whole = error == std::errc() && end == digits.data() + digits.size();
  if (!whole || threshold < 1 || threshold > 100) return code;
  // Keeps the axis mark and the low byte and puts the new threshold between them: 60 is 0x3C, so
  // 0x13205 becomes 0x13C05.
  return (code & 0x100FF) | threshold << 8;
}

ControllerBindingPair SplitBinding(std::string_view text) {
  // Without a comma the whole text is the first control. The second min keeps substr from starting
  // beyond the end, which would throw.
  const size_t comma = std::min(text.find(','), text.size());
  return {Trimmed(text.substr(0, comma)), Trimmed(text.substr(std::min(comma + 1, text.size())))};
}

std::string BindingText(u32 primary, u32 alternate) {
  std::string text = NativeBindingConfig(primary);
  if (alternate != PAD_NATIVE_NONE) text += ',' + NativeBindingConfig(alternate);
  return text;
}

}  // namespace settings_overlay
