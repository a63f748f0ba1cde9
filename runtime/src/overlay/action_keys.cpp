#include "overlay/action_keys.h"

#include "input/key_bindings.h"
#include "overlay/appearance.h"
#include "overlay/overlay_windows.h"

namespace settings_overlay {
namespace {

// Of the last drawing pass in which that was so.
u64 g_drawnInPass = 0;
u64 g_waitingInPass = 0;  // a cell waited for its key

// The press that became a binding is no click on what lies below the pointer.
bool g_ignoreClicks = false;

void DrawCell(u32 action, u32 slot, bool captures, bool waitsHere) {
  ImGui::TableNextColumn();
  ImGui::PushID(static_cast<int>(action * 2 + slot));
  const std::string name =
      KelvaneKeyBindings::BindingName(KelvaneKeyBindings::Binding(action, slot));
  const char* label = waitsHere ? "Press a key..." : name.empty() ? "-" : name.c_str();
  const bool clicked = ImGui::Button(label, {-FLT_MIN, 0});
  if (waitsHere) {
    // A click elsewhere in a window is meant for what lies there: a tab, another cell, the box that
    // closes the panel.
    const bool here = ImGui::IsItemHovered(ImGuiHoveredFlags_NoNavOverride);
    KelvaneKeyBindings::SpareMouse(ImGui::GetIO().WantCaptureMouse && !here);
  }
  if (clicked && !g_ignoreClicks) KelvaneKeyBindings::BeginCapture(action, slot);
  if (!captures && !g_ignoreClicks && ImGui::IsItemClicked(ImGuiMouseButton_Right)) {
    KelvaneKeyBindings::SetBinding(action, slot, 0);
  }
  ImGui::PopID();
}

void DrawTable(bool captures, u32 captureAction, u32 captureSlot) {
  constexpr ImGuiTableFlags kFlags =
      ImGuiTableFlags_SizingStretchProp | ImGuiTableFlags_BordersInnerV | ImGuiTableFlags_RowBg;
  if (!ImGui::BeginTable("kelvane_key_bindings", 3, kFlags)) return;
  ImGui::TableSetupColumn("Action", ImGuiTableColumnFlags_WidthStretch, 1.4f);
  ImGui::TableSetupColumn("Primary", ImGuiTableColumnFlags_WidthStretch, 1);
  ImGui::TableSetupColumn("Secondary", ImGuiTableColumnFlags_WidthStretch, 1);
  ImGui::TableHeadersRow();
  for (u32 action = 0; action < KelvaneKeyBindings::ActionCount(); ++action) {
    ImGui::TableNextRow();
    ImGui::TableNextColumn();
    ImGui::AlignTextToFramePadding();
    ImGui::TextWrapped("%s", KelvaneKeyBindings::Action(action).label);
    for (u32 slot = 0; slot < 2; ++slot) {
      DrawCell(action, slot, captures, captures && action == captureAction && slot == captureSlot);
    }
  }
  ImGui::EndTable();
}

}  // namespace

bool ActionCaptureTakesKeys() { return g_waitingInPass == g_drawingPass; }

void EndHiddenActionCapture() {
  if (g_drawnInPass != g_drawingPass && KelvaneKeyBindings::Capturing()) {
    KelvaneKeyBindings::CancelCapture();
  }
}

void DrawActionKeys() {
  const u64 pass = g_drawingPass;
  const bool waited = g_waitingInPass == pass - 1;
  g_drawnInPass = pass;
  u32 action = 0, slot = 0;
  const bool captures = KelvaneKeyBindings::Capturing(&action, &slot);
  const ImGuiIO& io = ImGui::GetIO();
  const bool pressed = io.MouseClicked[0] || io.MouseClicked[1] || io.MouseClicked[2];
  if (waited && !captures && pressed) g_ignoreClicks = true;
  DrawTable(captures, action, slot);
  if (!ImGui::IsAnyMouseDown()) g_ignoreClicks = false;

  if (captures) {
    if (ImGui::Button("Cancel binding")) KelvaneKeyBindings::CancelCapture();
    // Another window that came to the front wants its own keys.
    if (!ImGui::IsWindowFocused(ImGuiFocusedFlags_RootAndChildWindows |
                                ImGuiFocusedFlags_NoPopupHierarchy)) {
      KelvaneKeyBindings::CancelCapture();
    }
    ImGui::SameLine();
  }
  if (ImGui::Button("Restore default keys")) KelvaneKeyBindings::ResetDefaults();
  if (KelvaneKeyBindings::Capturing()) g_waitingInPass = pass;
}

}  // namespace settings_overlay
