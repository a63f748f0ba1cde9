// Finds the overlay's controls by their names. On the thread that draws them.
#pragma once

#include <imgui.h>
#include <imgui_internal.h>

#include <initializer_list>
#include <string_view>
#include <variant>

// The visible window with this in its name; null: there is none.
inline ImGuiWindow* FindPanel(std::string_view part) {
  for (ImGuiWindow* window : ImGui::GetCurrentContext()->Windows) {
    if (window->WasActive && !window->Hidden &&
        std::string_view(window->Name).find(part) != std::string_view::npos) {
      return window;
    }
  }
  return nullptr;
}

// The names and numbers that lead from a window to a control.
using ControlPath = std::initializer_list<std::variant<const char*, int>>;

inline ImGuiID ControlIn(const ImGuiWindow* window, ControlPath path) {
  ImGuiID id = window->ID;
  for (const auto& step : path) {
    const char* const* name = std::get_if<const char*>(&step);
    const int* number = std::get_if<int>(&step);
    id = name ? ImHashStr(*name, 0, id) : ImHashData(number, sizeof *number, id);
  }
  return id;
}
