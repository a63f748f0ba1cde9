// The lines of a settings panel: what it is called on the left, its control on the right, and what
// it does below, in grey.
//
// The plain functions show a value and say when the player changed it. The records stand for one
// setting each: drawing one shows the setting, and a change of it takes effect and is stored. Main
// thread, inside a window.
#pragma once

#include <imgui.h>

#include <span>
#include <string_view>
#include <vector>

#include "config/user_config.h"

namespace settings_overlay {

// ---- Plain lines

struct Line {
  const char* label;
  const char* tooltip = nullptr;
  const char* suffix = "";  // in grey behind the label
};

bool SwitchRow(const Line& line, bool on);  // true: the player switched it
// The chosen item, or a number below 0 while nothing was chosen. `selected` may be below 0, too.
int ChoiceRow(const Line& line, int selected, std::span<const char* const> items);
bool SliderRow(const Line& line, f32& value, f32 low, f32 high, const char* format);
// A button with a value on it, which the player changes elsewhere. True: pressed.
bool ValueRow(const Line& line, const char* value);
bool ButtonRow(const char* label);

void Note(std::string_view text);                         // grey, wrapped
void Warning(std::string_view text);                      // the same in the colour of a problem
void Heading(const char* text, const char* suffix = "");  // starts a group

// What the line under the pointer, or the one that keys have chosen, has to explain. Taken once in
// each pass, below the lines. Empty: none of them.
std::string_view TakeExplanation();

// In menus lines have no width by themselves, and explain themselves beside the pointer.
class RowWidth {
 public:
  explicit RowWidth(f32 width);
  ~RowWidth();
  RowWidth(const RowWidth&) = delete;
};

// ---- Settings

template <typename T>
using Member = Setting<T> RuntimeUserConfig::*;

inline constexpr const char* kNotInThisVersion = "(not in this version)";

// Says behind a setting's label when the player will notice a change. Empty: at once.
template <typename T>
const char* WhenNoticed(const Setting<T>& setting) {
  switch (setting.Effect()) {
    case TakesEffect::AtNextStart: return "(after restart)";
    case TakesEffect::Never: return kNotInThisVersion;
    default: return "";
  }
}

struct Switch {
  const char* label;
  Member<bool> setting;
  const char* tooltip = nullptr;
  const char* note = nullptr;
  bool inverted = false;       // on when the setting is off
  bool labelSaysWhen = false;  // that it waits for the next start
};
bool Draw(const Switch& row);  // true: changed

template <typename T>
struct Option {
  const char* label;
  T value;
};
template <typename T>
struct Choice {
  const char* label;
  Member<T> setting;
  std::vector<Option<T>> options;
  const char* note = nullptr;
};
template <typename T>
bool Draw(const Choice<T>& row);

struct Amount {
  const char* label;
  Member<f32> setting;
  f32 low, high;  // as shown
  const char* format;
  f32 factor = 1;  // shown per stored unit
  const char* tooltip = nullptr;
  const char* note = nullptr;
};
bool Draw(const Amount& row);  // true: it is being changed
// Writes the amount that was being chosen. The file is written once, not with every movement; call
// it when the player has let go, or the slider is gone.
void StoreChosenAmount();

}  // namespace settings_overlay
