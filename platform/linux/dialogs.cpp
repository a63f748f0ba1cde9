#include "platform/dialogs.h"

#include <SDL3/SDL_dialog.h>
#include <SDL3/SDL_events.h>
#include <SDL3/SDL_init.h>
#include <SDL3/SDL_messagebox.h>
#include <SDL3/SDL_timer.h>

#include <atomic>
#include <cstdlib>
#include <iostream>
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

// Filled by whichever thread the dialog answers on.
struct FileAnswer {
  FileChoice choice;  // written before `given`
  std::atomic<bool> given{false};
};

void TakeAnswer(void* user, const char* const* files, int) {
  auto& answer = *static_cast<FileAnswer*>(user);
  if (!files) {
    std::cerr << "[runtime] no file dialog: " << SDL_GetError() << std::endl;
    answer.choice.failure =
        "This desktop has no dialog for choosing files. Install the package "
        "\"zenity\" to get one.";
  }
  if (files && *files) answer.choice.path = *files;
  answer.given = true;
}

}  // namespace

bool ShowErrorBox(const std::string& caption, const std::string& text) noexcept {
  return HasDisplay() &&
         SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, caption.c_str(), text.c_str(), nullptr);
}

bool AskToGoOn(const std::string& caption, const std::string& text) {
  if (!HasDisplay()) return false;
  enum { kCancel, kGoOn };
  const SDL_MessageBoxButtonData buttons[] = {
      {SDL_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT, kCancel, "Cancel"},
      {SDL_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT, kGoOn, "OK"}};
  const SDL_MessageBoxData box = {
      SDL_MESSAGEBOX_INFORMATION, nullptr, caption.c_str(), text.c_str(), 2, buttons, nullptr};
  int pressed = kCancel;
  return SDL_ShowMessageBox(&box, &pressed) && pressed == kGoOn;
}

FileChoice ChooseFile(const std::string& kind, const std::string& extensions) {
  if (!HasDisplay()) return {{}, "There is no display to choose a file on."};
  if (!SDL_InitSubSystem(SDL_INIT_EVENTS)) return {{}, SDL_GetError()};
  const SDL_DialogFileFilter filter = {kind.c_str(), extensions.c_str()};
  FileAnswer answer;
  SDL_ShowOpenFileDialog(TakeAnswer, &answer, nullptr, &filter, 1, nullptr, false);
  while (!answer.given) {  // some desktops answer through the event queue
    SDL_PumpEvents();
    SDL_Delay(10);
  }
  SDL_QuitSubSystem(SDL_INIT_EVENTS);
  return answer.choice;
}

}  // namespace platform
