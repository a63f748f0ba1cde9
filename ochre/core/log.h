// The renderer's log. Every source unit has one named module:
//
//   static constexpr ochre::Module Log{"ochre::window"};
//   Log.report(OCHRE_LOG_WARNING, "Failed to show window: {}", SDL_GetError());
//
// Messages go to the host's callback, or as one line to standard error. Any thread.
#pragma once

#include <fmt/format.h>

#include <string_view>

#include "ochre.h"

namespace ochre {

// The sink. Never throws.
void log_internal(OchreLogLevel level, const char* module, const char* text, u32 length) noexcept;
// Whether the host wants messages of this level.
bool log_enabled(OchreLogLevel level);

struct Module {
  const char* name;

  // Costs one comparison when the host does not want the level.
  template <class... Args>
  void report(OchreLogLevel level, fmt::format_string<Args...> format, Args&&... args) const {
    if (log_enabled(level)) Send(level, fmt::vformat(format, fmt::make_format_args(args...)));
  }

  // Logs whatever the level, tells the player unless the host logs, and aborts.
  template <class... Args>
  [[noreturn]] void fatal(fmt::format_string<Args...> format, Args&&... args) const {
    Stop(fmt::vformat(format, fmt::make_format_args(args...)));
  }

  // Modal; nothing without a display, so that headless runs never hang.
  static void show_fatal_dialog(const char* module, std::string_view message) noexcept;

 private:
  void Send(OchreLogLevel level, std::string_view text) const;
  [[noreturn]] void Stop(std::string_view text) const;
};

}  // namespace ochre

template <>
struct fmt::formatter<OchreLogLevel> : fmt::formatter<fmt::string_view> {
  fmt::format_context::iterator format(OchreLogLevel level, fmt::format_context& context) const;
};
