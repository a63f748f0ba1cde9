/*
 * Carries a log message from a Module to the host's callback or to standard error, and ends the
 * process for a fatal one. Module::Send passes text on to log_internal; Module::Stop sends it at
 * the fatal level, may show a dialog and aborts. The level check sits apart in log_enabled, so
 * Stop gets through whatever level the host chose.
 */
#include "ochre/core/log.h"

#include <SDL3/SDL_messagebox.h>
#include <SDL3/SDL_video.h>

#include <cstdio>
#include <cstdlib>

#include "ochre/core/config.h"

namespace ochre {

// Levels rise with severity: with a limit of warning (2), error (3) passes and info (1) does not.
bool log_enabled(OchreLogLevel level) {
  return static_cast<s32>(g_config.logLevel) <= static_cast<s32>(level);
}

void log_internal(OchreLogLevel level, const char* module, const char* text, u32 length) noexcept {
  if (module == nullptr) module = "";
  try {
    if (g_config.logCallback != nullptr) {
      g_config.logCallback(level, module, text, length);
      return;
    }
    // One call for the whole line, so that threads do not mix theirs.
    const std::string line =
        fmt::format("[{}] [{}] {}\n", level, module, std::string_view(text, length));
    std::fwrite(line.data(), 1, line.size(), stderr);
  } catch (...) {
    // A message that cannot be told must not stop what it tells about.
  }
}

void Module::Send(OchreLogLevel level, std::string_view text) const {
  log_internal(level, name, text.data(), static_cast<u32>(text.size()));
}

void Module::Stop(std::string_view text) const {
  // Sent first, so the message is out before the modal dialog blocks.
  Send(OCHRE_LOG_FATAL, text);
  // A host that logs also reports fatal messages, in its own way.
  if (g_config.logCallback == nullptr) show_fatal_dialog(name, text);
  std::abort();
}

void Module::show_fatal_dialog(const char* module, std::string_view message) noexcept {
  // Null while SDL's video subsystem is not running.
  const char* driver = SDL_GetCurrentVideoDriver();
  if (driver == nullptr || std::string_view(driver) == "dummy" ||
      std::string_view(driver) == "offscreen")
    return;
  if (std::getenv("OXBARROW_AUTOMATED_PROBE") != nullptr) return;
  // Formatting can run out of memory, and an exception that leaves a noexcept function calls
  // std::terminate.
  try {
    const bool named = module != nullptr && module[0] != '\0';
    const std::string text = fmt::format(
        "Ochre stopped because of a fatal renderer error{}{}:\n\n{}\n\nSee the console and log "
        "files for more details.",
        named ? " in " : "", named ? module : "", message);
    SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, "Ochre fatal error", text.c_str(), nullptr);
  } catch (...) {
  }
}

}  // namespace ochre

fmt::format_context::iterator fmt::formatter<OchreLogLevel>::format(
    OchreLogLevel level, fmt::format_context& context) const {
  // Indexed by the level's number, so the order must follow OchreLogLevel.
  static constexpr const char* kNames[] = {"debug", "info", "warning", "error", "fatal"};
  return formatter<string_view>::format(level <= OCHRE_LOG_FATAL ? kNames[level] : "unknown",
                                        context);
}
