// The port's input expressions.
#include <fmt/format.h>

#include <array>
#include <string>

#include "input/pad_bindings.h"
#include "overlay/appearance.h"
#include "overlay/controller_panel.h"
#include "overlay/overlay_windows.h"
#include "overlay/rows.h"

namespace settings_overlay {
namespace {

using InputBindings::kControlCount;

// The texts being edited, of one port.
struct Editor {
  std::array<std::string, kControlCount> buffers, errors;
  std::array<std::string, kControlCount> taken;  // what became of the buffers last, right or wrong
  int loadedPort = -1;
  // The value of g_drawingPass when the fields were last drawn. EndHiddenExpression compares it
  // with the current pass to notice that they have vanished.
  u64 drawnInPass = 0;
};
Editor g_editor;
std::string g_importStatus;

// Replaces the whole editor with the port's stored expressions. Text that was typed but not taken
// is lost, so DrawExpressionSettings calls TakeChanged before it changes ports.
void Load(int port) {
  g_editor = {.loadedPort = port};
  for (u32 target = 0; target < kControlCount; ++target) {
    g_editor.buffers[target] = InputBindings::GetExpression(static_cast<u32>(port), target);
    g_editor.errors[target] = InputBindings::UnknownInputs(static_cast<u32>(port), target);
  }
  g_editor.taken = g_editor.buffers;
}

// Remembers the text in `taken` before it is known to be valid. A rejected text then counts as
// dealt with, and isn't tried again in each pass until the player changes it. After success the
// error line is still used, for names of inputs that aren't known.
void Take(u32 target) {
  const u32 port = static_cast<u32>(g_editor.loadedPort);
  const std::string& text = g_editor.taken[target] = g_editor.buffers[target];
  std::string& error = g_editor.errors[target];
  if (InputBindings::SetExpression(port, target, text, error)) {
    error = InputBindings::UnknownInputs(port, target);
  }
}

void TakeChanged() {
  for (u32 target = 0; target < kControlCount; ++target) {
    if (g_editor.buffers[target] != g_editor.taken[target]) Take(target);
  }
}

void Import(int port) {
  std::string report, error;
  const int count = InputBindings::ImportDolphinConfig(
      InputBindings::DefaultDolphinConfigPath(), port + 1, static_cast<u32>(port), report, error);
  // A negative count means failure. The fields then keep what they hold; otherwise they are read
  // anew, since the import changed the bindings behind them.
  g_importStatus = count >= 0 ? report : error;
  if (count >= 0) Load(port);
}

// Lets the field write into the string itself.
int ExpressionResizeCallback(ImGuiInputTextCallbackData* data) {
  if (data->EventFlag != ImGuiInputTextFlags_CallbackResize) return 0;
  auto& text = *static_cast<std::string*>(data->UserData);
  // Resizing may move the string's memory, so ImGui has to be given the new address below, or it
  // would go on writing into the old one.
  text.resize(static_cast<size_t>(data->BufTextLen));
  data->Buf = text.data();
  return 0;
}

void DrawField(int port, u32 target) {
  std::string& text = g_editor.buffers[target];
  const std::string& error = g_editor.errors[target];
  ImGui::AlignTextToFramePadding();
  ImGui::TextUnformatted(InputBindings::kControls[target].label);
  ImGui::SameLine(Em(7));
  ImGui::SetNextItemWidth(Em(18));
  // The size passed includes the terminating zero, hence capacity plus one. When the text outgrows
  // it, ImGui calls the callback, which enlarges the string.
  const bool entered =
      ImGui::InputText("##expression", text.data(), text.capacity() + 1,
                       ImGuiInputTextFlags_EnterReturnsTrue | ImGuiInputTextFlags_CallbackResize,
                       ExpressionResizeCallback, &text);
  // Enter, or the player has gone on.
  if (entered || (!ImGui::IsItemActive() && text != g_editor.taken[target])) Take(target);
  if (InputBindings::IsActive(static_cast<u32>(port), target)) {
    ImGui::SameLine();
    ImGui::TextColored(colors::kActive, "active");
  }
  if (!error.empty()) ImGui::TextColored(colors::kProblem, "%s", error.c_str());
}

}  // namespace

void EndHiddenExpression() {
  // True only in the pass right after the last one that drew the fields: drawn in 41, taken in 42.
  // This has to run after the windows of a pass are drawn; before them it would take text that is
  // still being typed.
  if (g_editor.drawnInPass == g_drawingPass - 1) TakeChanged();
}

void DrawExpressionSettings(int port) {
  Heading("Expressions (Dolphin syntax)", WhetherHeard());
  Note(
      "Optional. An expression overrides nothing: its result is combined with the button mapping "
      "above. Operators ! & | ^ and functions if, min, max, clamp, timer, toggle, hold, tap, "
      "pulse, smooth, deadzone behave as they do in Dolphin.");
  if (g_editor.loadedPort != port) {
    // At first loadedPort is -1, but buffers and taken are then equally empty, so Take isn't
    // called with that port.
    TakeChanged();
    Load(port);
  }
  g_editor.drawnInPass = g_drawingPass;
  if (ButtonRow("Import from Dolphin")) Import(port);
  ImGui::SetItemTooltip(
      "%s", fmt::format("Reads [GCPad{}] from Dolphin's GCPadNew.ini,\nor GCPadNew.ini next to the "
                        "executable.",
                        port + 1)
                .c_str());
  if (!g_importStatus.empty()) Note(g_importStatus);
  for (u32 target = 0; target < kControlCount; ++target) {
    // All fields have the same label, "##expression", so the pushed number is what tells them
    // apart for ImGui.
    ImGui::PushID(static_cast<int>(2000 + target));
    DrawField(port, target);
    ImGui::PopID();
  }
}

}  // namespace settings_overlay
