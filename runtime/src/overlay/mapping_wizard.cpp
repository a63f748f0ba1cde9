/*
 * Asks for one control after the other, writes each answer in SDL's notation and joins them to a
 * mapping line that SDL applies and the mapping file keeps. StartWizard opens the device and fills
 * g_wizard, the state that the functions here share. HandleSdlEvent then passes the device's
 * events to the handler for buttons, hats or axes, and AdvanceStep stores what they find. Draw
 * shows the current step or, after the last one, the summary with Save. StopWizard ends it at any
 * point and releases the device.
 */
#include "overlay/mapping_wizard.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_platform.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <iostream>
#include <optional>
#include <string>
#include <vector>

#include "config/config_places.h"
#include "overlay/appearance.h"
#include "overlay/gamepad_database.h"
#include "overlay/rows.h"
#include "platform/precise_sleep.h"

namespace controller_mapping_wizard {
namespace {

using settings_overlay::Em;
using settings_overlay::Heading;
using settings_overlay::Note;

enum class StepKind { Button, Trigger, Stick };

struct Step {
  const char* sdlName;  // in SDL's mapping lines
  const char* prompt;
  StepKind kind;
};
// The order is that of the questions, and an entry's index is also its place in
// WizardState::captured. Stick steps ask for left and up because HandleAxisMotion takes the
// negative direction as the normal one.
constexpr Step kSteps[] = {
    {"a", "Press the button for A (accelerate / select)", StepKind::Button},
    {"b", "Press the button for B (brake / back)", StepKind::Button},
    {"x", "Press the button for X", StepKind::Button},
    {"y", "Press the button for Y", StepKind::Button},
    {"start", "Press the button for pause (Start)", StepKind::Button},
    {"rightshoulder", "Press the button for rear view (Z)", StepKind::Button},
    {"lefttrigger", "Press or pull the control for using items (L)", StepKind::Trigger},
    {"righttrigger", "Press or pull the control for hop / drift (R)", StepKind::Trigger},
    {"dpup", "Press D-pad Up", StepKind::Button},
    {"dpdown", "Press D-pad Down", StepKind::Button},
    {"dpleft", "Press D-pad Left", StepKind::Button},
    {"dpright", "Press D-pad Right", StepKind::Button},
    {"leftx", "Move the Control Stick LEFT", StepKind::Stick},
    {"lefty", "Move the Control Stick UP", StepKind::Stick},
    {"rightx", "Move the C-Stick LEFT (or Skip)", StepKind::Stick},
    {"righty", "Move the C-Stick UP (or Skip)", StepKind::Stick},
};
constexpr size_t kStepCount = std::size(kSteps);

// After each step the player lets go.
constexpr s64 kPause = 350'000'000;  // nanoseconds

struct WizardState {
  bool active = false;
  SDL_JoystickID joystickId = 0;
  SDL_Joystick* joystick = nullptr;
  bool ownsJoystick = false;  // we opened it; else an open gamepad has it
  std::string deviceName;
  size_t step = 0;  // kStepCount: the summary
  // Bindings by step, such as "b3", "h0.1" or "a2~". An empty one was skipped or not yet reached,
  // and stays out of the mapping.
  std::array<std::optional<std::string>, kStepCount> captured;
  std::vector<s16> axisBaseline;  // where each axis stood when the step began
  s64 ignoreUntil = 0;
  std::string message;
};
WizardState g_wizard;

// A joystick borrowed from an open gamepad must stay open, for the gamepad still uses it. With no
// wizard running the pointer is null and nothing is closed.
void StopWizard() {
  if (g_wizard.joystick && g_wizard.ownsJoystick) SDL_CloseJoystick(g_wizard.joystick);
  g_wizard = {};
}

// Reads the axes at once, not when the pause ends, and in order, so that an event's axis number is
// the index. A trigger may rest at -32768; only the distance from the baseline counts.
void BeginStep() {
  g_wizard.ignoreUntil = platform::SteadyNanos() + kPause;
  g_wizard.axisBaseline.clear();
  for (int i = 0; i < SDL_GetNumJoystickAxes(g_wizard.joystick); ++i) {
    g_wizard.axisBaseline.push_back(SDL_GetJoystickAxis(g_wizard.joystick, i));
  }
}

// Takes the answer of the current step, which must be below kStepCount; an empty one means Skip.
// After the last answer the step equals kStepCount, which brings up the summary.
void AdvanceStep(std::optional<std::string> binding) {
  g_wizard.message.clear();
  g_wizard.captured[g_wizard.step++] = std::move(binding);
  BeginStep();
}

// Needs a step above 0, so DrawStep disables Back on the first. The earlier answer is dropped, or
// IsBound would refuse the same control when it's pressed again.
void GoBack() {
  g_wizard.captured[--g_wizard.step].reset();
  BeginStep();
}

bool IsBound(const std::string& binding) {
  return std::find(g_wizard.captured.begin(), g_wizard.captured.end(), binding) !=
         g_wizard.captured.end();
}

StepKind CurrentKind() { return kSteps[g_wizard.step].kind; }

// Trigger steps accept a button too, since some controllers report their triggers as buttons.
void HandleButtonDown(const SDL_JoyButtonEvent& event) {
  if (CurrentKind() == StepKind::Stick) return;
  const std::string binding = "b" + std::to_string(event.button);
  if (IsBound(binding)) {
    g_wizard.message = "That button is already bound";
  } else {
    AdvanceStep(binding);
  }
}

// SDL reports a hat as bits: up 1, right 2, down 4, left 8. A diagonal such as 3 and the center,
// 0, name no single direction and are passed over. Up on the first hat gives "h0.1".
void HandleHatMotion(const SDL_JoyHatEvent& event) {
  const bool oneDirection = event.value == SDL_HAT_UP || event.value == SDL_HAT_RIGHT ||
                            event.value == SDL_HAT_DOWN || event.value == SDL_HAT_LEFT;
  if (CurrentKind() == StepKind::Stick || !oneDirection) return;
  const std::string binding = "h" + std::to_string(event.hat) + "." + std::to_string(event.value);
  if (IsBound(binding)) {
    g_wizard.message = "That direction is already bound";
  } else {
    AdvanceStep(binding);
  }
}

void HandleAxisMotion(const SDL_JoyAxisEvent& event) {
  const StepKind kind = CurrentKind();
  if (kind == StepKind::Button || event.axis >= g_wizard.axisBaseline.size()) return;
  const int moved = event.value - g_wizard.axisBaseline[event.axis];
  // Drift and light touches are passed over. A trigger resting at -32768 counts from -22768 on; a
  // stick resting at 0 has to go about half of its way.
  if (std::abs(moved) < (kind == StepKind::Trigger ? 10'000 : 16'000)) return;
  const std::string axis = "a" + std::to_string(event.axis);
  if (IsBound(axis) || IsBound(axis + "~")) {
    g_wizard.message = "That axis is already bound";
    return;
  }
  // Left and up are negative for SDL, and a trigger grows: all else is the other way round.
  const bool inverted = kind == StepKind::Stick ? moved > 0 : moved < 0;
  // If the step asks for left, going from 0 to -20000 gives "a0" and from 0 to 20000 "a0~", where
  // the tilde tells SDL to invert the axis. A trigger that falls from 32767 to 0 is inverted as
  // well.
  AdvanceStep(inverted ? axis + "~" : axis);
}

// Joins the GUID, the name and a pair for each captured step, for example "a:b0,lefttrigger:a2,".
// The platform ends the line, as SDL uses a mapping only on the platform it names.
std::string MappingLine() {
  char guid[33];
  SDL_GUIDToString(SDL_GetJoystickGUIDForID(g_wizard.joystickId), guid, sizeof guid);
  // Bytes of a UTF-8 name are negative where char is signed; the test below leaves them as they
  // are.
  std::string name = g_wizard.deviceName;
  // A device may call itself anything, and a line break would start another mapping.
  std::replace_if(
      name.begin(), name.end(),
      [](char letter) { return letter == ',' || (letter >= 0 && letter < ' ') || letter == 0x7F; },
      ' ');
  std::string line = std::string(guid) + ',' + name + ',';
  for (size_t i = 0; i < kStepCount; ++i) {
    if (g_wizard.captured[i])
      line += std::string(kSteps[i].sdlName) + ':' + *g_wizard.captured[i] + ',';
  }
  return line + "platform:" + SDL_GetPlatform() + ',';
}

// SDL judges the line first, so one that it refuses doesn't reach the file. If only the storing
// fails, the mapping already works in this run and the wizard stays open with the reason, so Save
// can be pressed again.
void Save() {
  const std::string line = MappingLine();
  if (SDL_AddGamepadMapping(line.c_str()) < 0) {
    g_wizard.message = std::string("Failed to apply mapping: ") + SDL_GetError();
    std::cerr << "[runtime-config] controller wizard: " << g_wizard.message << " (" << line << ")"
              << std::endl;
  } else if (!StoreMapping(line)) {
    g_wizard.message =
        "Failed to save mapping to " + RuntimeConfigFile::PathToUtf8(MappingDbPath());
    std::cerr << "[runtime-config] controller wizard: " << g_wizard.message << std::endl;
  } else {
    std::cerr << "[runtime-config] controller wizard: applied mapping " << line << std::endl;
    StopWizard();
  }
}

void DrawStep() {
  ImGui::Text("Step %d of %d", static_cast<int>(g_wizard.step) + 1, static_cast<int>(kStepCount));
  ImGui::Spacing();
  ImGui::TextWrapped("%s", kSteps[g_wizard.step].prompt);
  ImGui::Spacing();
  const bool first = g_wizard.step == 0;
  if (ImGui::Button("Skip")) AdvanceStep({});
  ImGui::SameLine();
  ImGui::BeginDisabled(first);
  if (ImGui::Button("Back")) {
    g_wizard.message.clear();
    GoBack();
  }
  ImGui::EndDisabled();
}

void DrawSummary() {
  const auto captured = std::count_if(g_wizard.captured.begin(), g_wizard.captured.end(),
                                      [](const auto& binding) { return binding.has_value(); });
  ImGui::Text("Captured %d of %d controls.", static_cast<int>(captured),
              static_cast<int>(kStepCount));
  Note("Save applies the mapping now and remembers it for future launches.");
  ImGui::Spacing();
  ImGui::BeginDisabled(captured == 0);
  // Acted on only after Back is drawn, because a successful Save resets the wizard.
  const bool save = ImGui::Button("Save");
  ImGui::EndDisabled();
  ImGui::SameLine();
  if (ImGui::Button("Back")) GoBack();
  if (save) Save();
}

// Prefers the joystick of a gamepad that is already open, which the wizard must not close; owned
// tells the two cases apart.
SDL_Joystick* Open(SDL_JoystickID id, bool& owned) {
  SDL_Gamepad* gamepad = SDL_GetGamepadFromID(id);
  SDL_Joystick* joystick = gamepad ? SDL_GetGamepadJoystick(gamepad) : nullptr;
  owned = !joystick;
  return joystick ? joystick : SDL_OpenJoystick(id);
}

// A wizard already running is ended first, which releases its device. The state is filled only
// once the new device is open, so a failure leaves no wizard active. BeginStep comes last because
// it reads the axes.
void StartWizard(SDL_JoystickID id) {
  StopWizard();
  bool owned = false;
  SDL_Joystick* joystick = Open(id, owned);
  if (!joystick) {
    std::cerr << "[runtime-config] controller wizard: failed to open joystick " << id << ": "
              << SDL_GetError() << std::endl;
    return;
  }
  const char* name = SDL_GetJoystickNameForID(id);
  g_wizard.active = true;
  g_wizard.joystickId = id;
  g_wizard.joystick = joystick;
  g_wizard.ownsJoystick = owned;
  g_wizard.deviceName = name ? name : "Controller";
  BeginStep();
}

struct SetupCandidate {
  SDL_JoystickID id;
  std::string name;
  bool needsStick;  // SDL knows it, but not where its left stick is
};

// True for an open gamepad with at least two axes whose mapping lacks leftx or lefty. One that
// isn't open is not reported, whatever its mapping holds.
bool LacksStick(SDL_JoystickID id) {
  SDL_Gamepad* gamepad = SDL_GetGamepadFromID(id);
  char* text = gamepad ? SDL_GetGamepadMappingForID(id) : nullptr;
  if (!text) return false;
  const std::string mapping = text;
  SDL_free(text);
  SDL_Joystick* joystick = SDL_GetGamepadJoystick(gamepad);
  const bool complete =
      mapping.find("leftx:") != std::string::npos && mapping.find("lefty:") != std::string::npos;
  return !complete && joystick && SDL_GetNumJoystickAxes(joystick) >= 2;
}

std::vector<SetupCandidate> FindCandidates() {
  std::vector<SetupCandidate> candidates;
  int count = 0;
  SDL_JoystickID* ids = SDL_GetJoysticks(&count);
  for (int i = 0; ids && i < count; ++i) {
    const bool needsStick = SDL_IsGamepad(ids[i]) && LacksStick(ids[i]);
    if (SDL_IsGamepad(ids[i]) && !needsStick) continue;
    const char* name = SDL_GetJoystickNameForID(ids[i]);
    candidates.push_back({ids[i], name ? name : "Unknown controller", needsStick});
  }
  SDL_free(ids);
  return candidates;
}

}  // namespace

bool IsActive() { return g_wizard.active; }

bool HandleSdlEvent(const SDL_Event& event) {
  if (!g_wizard.active) return false;
  const bool escape = event.type == SDL_EVENT_KEY_DOWN && event.key.scancode == SDL_SCANCODE_ESCAPE;
  const bool removed =
      event.type == SDL_EVENT_JOYSTICK_REMOVED && event.jdevice.which == g_wizard.joystickId;
  // Comes before the checks of step and pause, so that both events also end the wizard in the
  // summary or between two steps. Only Escape is reported as taken; others may need to hear of the
  // removal.
  if (escape || removed) {
    StopWizard();
    return escape;
  }
  // The summary has no step to answer, and kSteps must not be read at kStepCount. During the
  // pause, letting go of the last control is not taken for an answer.
  if (g_wizard.step >= kStepCount || platform::SteadyNanos() < g_wizard.ignoreUntil) return false;
  switch (event.type) {
    case SDL_EVENT_JOYSTICK_AXIS_MOTION:
      if (event.jaxis.which == g_wizard.joystickId) HandleAxisMotion(event.jaxis);
      break;
    case SDL_EVENT_JOYSTICK_HAT_MOTION:
      if (event.jhat.which == g_wizard.joystickId) HandleHatMotion(event.jhat);
      break;
    case SDL_EVENT_JOYSTICK_BUTTON_DOWN:
      if (event.jbutton.which == g_wizard.joystickId) HandleButtonDown(event.jbutton);
      break;
    default: break;
  }
  return false;
}

void Draw() {
  if (!g_wizard.active) return;
  ImGui::SetNextWindowPos(ImGui::GetMainViewport()->GetCenter(), ImGuiCond_Appearing, {0.5f, 0.5f});
  ImGui::SetNextWindowSize({Em(30), 0}, ImGuiCond_Always);
  bool open = true;
  if (ImGui::Begin("Controller setup", &open,
                   ImGuiWindowFlags_NoCollapse | ImGuiWindowFlags_NoSavedSettings)) {
    ImGui::TextWrapped("%s", g_wizard.deviceName.c_str());
    ImGui::Separator();
    g_wizard.step < kStepCount ? DrawStep() : DrawSummary();
    // Save may have ended the wizard a moment ago; then there is nothing left to cancel.
    if (g_wizard.active) {
      ImGui::SameLine();
      if (ImGui::Button("Cancel")) open = false;
    }
    if (!g_wizard.message.empty()) {
      ImGui::PushStyleColor(ImGuiCol_Text, settings_overlay::colors::kProblem);
      ImGui::TextWrapped("%s", g_wizard.message.c_str());
      ImGui::PopStyleColor();
    }
  }
  ImGui::End();
  if (!open) StopWizard();
}

void DrawSetupList() {
  const std::vector<SetupCandidate> candidates = FindCandidates();
  if (candidates.empty()) return;
  Heading("Unrecognized controllers");
  Note(
      "These devices have no usable gamepad mapping. Set one up by pressing each control when "
      "asked.");
  for (const SetupCandidate& candidate : candidates) {
    // Devices can share a name, and the buttons share their labels, so the id tells ImGui which
    // one was pressed.
    ImGui::PushID(static_cast<int>(candidate.id));
    ImGui::AlignTextToFramePadding();
    ImGui::TextUnformatted(candidate.name.c_str());
    ImGui::SameLine();
    if (ImGui::Button(candidate.needsStick ? "Fix mapping" : "Set up")) StartWizard(candidate.id);
    if (candidate.needsStick) {
      ImGui::SetItemTooltip("SDL matched a mapping without an analog stick for this device");
    }
    ImGui::PopID();
  }
}

}  // namespace controller_mapping_wizard
