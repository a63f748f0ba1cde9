/*
 * Lets expressions over a gamepad's inputs work the controls of the console's pads. Reload parses
 * the stored texts into one table by port and control, and SetExpression replaces a single entry
 * and stores its text. Apply evaluates the table on top of a pad status that is already filled in,
 * so a binding can add a press or a deeper pull but never take one away. The table and its summary
 * g_anyBound are guarded by g_mutex, which the helpers that touch them expect to be held already.
 */
#include "input/pad_bindings.h"

#include <algorithm>
#include <iostream>
#include <utility>

#include "config/user_config.h"
#include "input/gamepad_inputs.h"
#include "input/input_blocked.h"
#include "input/input_expression.h"

namespace InputBindings {

// The position in this list is the target that the functions below take. The last number names the
// trigger: 0 for none, 1 for left, 2 for right. ConfigKey builds the setting's name from the first
// text, so changing that would orphan expressions already stored.
const std::array<Control, kControlCount> kControls = {{
    {"Buttons/A", "A", PAD_BUTTON_A, 0},
    {"Buttons/B", "B", PAD_BUTTON_B, 0},
    {"Buttons/X", "X", PAD_BUTTON_X, 0},
    {"Buttons/Y", "Y", PAD_BUTTON_Y, 0},
    {"Buttons/Z", "Z", PAD_TRIGGER_Z, 0},
    {"Buttons/Start", "Start", PAD_BUTTON_START, 0},
    {"D-Pad/Up", "D-pad Up", PAD_BUTTON_UP, 0},
    {"D-Pad/Down", "D-pad Down", PAD_BUTTON_DOWN, 0},
    {"D-Pad/Left", "D-pad Left", PAD_BUTTON_LEFT, 0},
    {"D-Pad/Right", "D-pad Right", PAD_BUTTON_RIGHT, 0},
    {"Triggers/L", "L", PAD_TRIGGER_L, 1},
    {"Triggers/R", "R", PAD_TRIGGER_R, 2},
    {"Triggers/L-Analog", "L analog", 0, 1},
    {"Triggers/R-Analog", "R analog", 0, 2},
}};

namespace {

struct Binding {
  std::string text;  // kept even when it is wrong, for the player to mend
  InputExpr::Expression expression;
  bool isActive = false;
};

// Under g_mutex.
std::array<std::array<Binding, kControlCount>, kPadPorts> g_bindings;
// Spares Apply all work while no control has an expression.
bool g_anyBound = false;

bool IsControl(u32 port, u32 target) { return port < kPadPorts && target < kControlCount; }

// Port 0 with "Triggers/L-Analog" becomes "expr_1_triggers_l_analog": ports count from 1 here, and
// slashes and hyphens turn into underscores.
std::string ConfigKey(u32 port, u32 target) {
  std::string key = "expr_" + std::to_string(port + 1) + "_" + kControls[target].key;
  for (char& c : key) {
    if (c == '/' || c == '-') c = '_';
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  }
  return key;
}

std::string StoredText(u32 port, u32 target) {
  const auto& stored = RuntimeConfigFile::Get().controller_expressions;
  const auto text = stored.find(ConfigKey(port, target));
  return text != stored.end() ? text->second : "";
}

// Empty when each input is known; otherwise the names come quoted and separated by commas.
std::string DescribeUnknownInputs(const Binding& binding) {
  std::string names;
  for (const std::string& name : binding.expression.ReferencedInputs()) {
    if (!KnowsInput(name)) names += (names.empty() ? "'" : ", '") + name + "'";
  }
  return names.empty() ? "" : "no gamepad has an input called " + names;
}

// Has to follow each change to the table. Otherwise Apply could return early although a first
// binding has just been added.
void RecomputeAnyBoundLocked() {
  g_anyBound = false;
  for (const auto& port : g_bindings) {
    for (const Binding& binding : port) g_anyBound |= !binding.expression.IsEmpty();
  }
}

SDL_Gamepad* GamepadOf(u32 port) {
  const s32 index = PADGetIndexForPort(static_cast<s32>(port));
  return index >= 0 ? PADGetSDLGamepadForIndex(static_cast<u32>(index)) : nullptr;
}

// A button needs more than half, while a trigger follows the value. For L, 0.5 gives a depth of
// 127 and no button; 1 gives 255 and the button. The maximum keeps a deeper pull that the status
// already holds, or that another control has set.
void Press(const Control& control, f64 value, PADStatus& status) {
  if (value > 0.5) status.buttonBits |= control.padButton;
  if (control.trigger == 0) return;
  u8& trigger = control.trigger == 1 ? status.leftTrigger : status.rightTrigger;
  const f64 depth = value > 0 ? std::min(value, 1.0) : 0;
  trigger = std::max(trigger, static_cast<u8>(255 * depth));
}

void ApplyToPort(u32 port, PADStatus& status) {
  GamepadInputs inputs(GamepadOf(port));
  const InputExpr::Resolver resolver = [&inputs](const std::string& name) {
    return inputs.Read(name);
  };
  for (u32 target = 0; target < kControlCount; ++target) {
    Binding& binding = g_bindings[port][target];
    if (binding.expression.IsEmpty()) continue;
    const f64 value = binding.expression.Evaluate(resolver);
    // The same threshold as for a button in Press, so IsActive agrees with what the game gets.
    binding.isActive = value > 0.5;
    Press(kControls[target], value, status);
  }
}

}  // namespace

void Reload() {
  const std::lock_guard lock(g_mutex);
  for (u32 port = 0; port < kPadPorts; ++port) {
    for (u32 target = 0; target < kControlCount; ++target) {
      Binding& binding = g_bindings[port][target];
      // The text goes in before parsing, so it is there for GetExpression even if it turns out to
      // be wrong.
      binding = {StoredText(port, target), {}, false};
      std::string error;
      // An unknown input is only reported. The expression has parsed and stays in use.
      if (InputExpr::Expression::Parse(binding.text, binding.expression, error)) {
        error = DescribeUnknownInputs(binding);
      }
      if (error.empty()) continue;
      std::cerr << "[runtime-config] expression for port " << port + 1 << " "
                << kControls[target].key << ": " << error << std::endl;
    }
  }
  RecomputeAnyBoundLocked();
}

void Apply(PADStatus* status) {
  const std::lock_guard lock(g_mutex);
  if (!g_anyBound) return;
  for (u32 port = 0; port < kPadPorts; ++port) {
    if (status[port].err != 0) continue;
    // Blocked input adds nothing to the status, and clearing the flags keeps IsActive from
    // reporting an old press meanwhile.
    if (g_inputBlocked) {
      for (Binding& binding : g_bindings[port]) binding.isActive = false;
    } else {
      ApplyToPort(port, status[port]);
    }
  }
}

std::string GetExpression(u32 port, u32 target) {
  const std::lock_guard lock(g_mutex);
  return IsControl(port, target) ? g_bindings[port][target].text : "";
}

bool SetExpression(u32 port, u32 target, const std::string& text, std::string& error) {
  if (!IsControl(port, target)) {
    error = "invalid control";
    return false;
  }
  // Parsed into a local binding before the lock is taken. A text that doesn't parse changes
  // neither the table nor the stored settings.
  Binding binding{text, {}, false};
  if (!InputExpr::Expression::Parse(text, binding.expression, error)) return false;
  {
    // Held only for the exchange, so Apply need not wait while the setting is stored.
    const std::lock_guard lock(g_mutex);
    g_bindings[port][target] = std::move(binding);
    RecomputeAnyBoundLocked();
  }
  RuntimeConfigFile::SetControllerExpression(ConfigKey(port, target), text);
  return true;
}

std::string UnknownInputs(u32 port, u32 target) {
  const std::lock_guard lock(g_mutex);
  return IsControl(port, target) ? DescribeUnknownInputs(g_bindings[port][target]) : "";
}

bool IsActive(u32 port, u32 target) {
  const std::lock_guard lock(g_mutex);
  return IsControl(port, target) && g_bindings[port][target].isActive;
}

}  // namespace InputBindings
