#include "platform/dialogs.h"

#include <SDL3/SDL_messagebox.h>

#include <cstdlib>
#include <string_view>

namespace platform {
namespace {

bool HasDisplay() {
  const auto isSet = [](const char* name) {
    const char* value = std::getenv(name);
    return value && *value;
  };
  const char* driver = std::getenv("SDL_VIDEO_DRIVER");
  if (driver && (std::string_view(driver) == "dummy" || std::string_view(driver) == "offscreen")) {
    return false;  // the program was asked to stay invisible
  }
  return isSet("DISPLAY") || isSet("WAYLAND_DISPLAY");
}

}  // namespace

bool ShowErrorBox(const std::string& caption, const std::string& text) noexcept {
  return HasDisplay() && SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, caption.c_str(),
                                                  text.c_str(), nullptr);
}

}  // namespace platform
