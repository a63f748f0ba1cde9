/*
 * Shows message boxes, questions and file dialogs, all only where there is a display. A box is
 * first handed to a second start of the program through RunOwnProgram, where ServeBox unpacks the
 * task and shows it; if that gives -1, the box appears in this process. A file dialog answers
 * through a callback that fills a FileQuestion, possibly on another thread. ChooseFile waits for
 * that answer, while OpenFileDialog returns at once and TakeChosenFile collects the answer later.
 */
#include "platform/dialogs.h"

#include <SDL3/SDL_dialog.h>
#include <SDL3/SDL_events.h>
#include <SDL3/SDL_hints.h>
#include <SDL3/SDL_init.h>
#include <SDL3/SDL_messagebox.h>
#include <SDL3/SDL_timer.h>

#include <atomic>
#include <cstdlib>
#include <iostream>
#include <memory>
#include <string_view>
#include <utility>

namespace platform {
namespace {

// A variable that is set but empty counts as missing.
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

// One question to the player. Filled by whichever thread the dialog answers on.
struct FileQuestion {
  // The filter points into these strings, so the question must stay in place until it is answered.
  std::string kind, extensions;
  SDL_DialogFileFilter filter{};
  FileChoice choice;  // written before `answered`
  std::atomic<bool> answered{false};

  void Ask() {
    filter = {kind.c_str(), extensions.c_str()};
    SDL_ShowOpenFileDialog(TakeAnswer, this, nullptr, &filter, 1, nullptr, false);
  }

  // No list at all is a failure; an empty one means that nothing was chosen and leaves both path
  // and failure empty.
  static void TakeAnswer(void* user, const char* const* files, int) {
    auto& question = *static_cast<FileQuestion*>(user);
    if (!files) {
      std::cerr << "[runtime] no file dialog: " << SDL_GetError() << std::endl;
      question.choice.failure =
          "This desktop has no dialog for choosing files. Install the package "
          "\"zenity\" to get one.";
    }
    if (files && *files) question.choice.path = *files;
    // Must come last: whoever sees it may read the choice and destroy the question.
    question.answered = true;
  }
};

// A dialog beside the running program. Never destroyed before its answer: the program may end
// first.
FileQuestion* g_openDialog = nullptr;

// The tasks, and their answers.
constexpr const char* kMessage = "message";
constexpr const char* kQuestion = "question";
// ShowBox takes any code but kYes and -1 as a no.
constexpr int kYes = 0, kNo = 3;

bool Ask(const std::string& caption, const std::string& text) {
  enum { kCancel, kGoOn };
  const SDL_MessageBoxButtonData buttons[] = {
      {SDL_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT, kCancel, "Cancel"},
      {SDL_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT, kGoOn, "OK"}};
  const SDL_MessageBoxData box = {
      SDL_MESSAGEBOX_INFORMATION, nullptr, caption.c_str(), text.c_str(), 2, buttons, nullptr};
  // Starts as cancel, so a box closed without a button isn't taken for consent.
  int pressed = kCancel;
  return SDL_ShowMessageBox(&box, &pressed) && pressed == kGoOn;
}

// True for a question means OK was pressed, for a message only that it was shown.
bool ShowBoxHere(const std::string& task, const std::string& caption, const std::string& text) {
  // SDL would rather ask zenity where that is installed, a program that outlives an interrupt.
  SDL_SetHintWithPriority(SDL_HINT_VIDEO_DRIVER, "x11,wayland", SDL_HINT_OVERRIDE);
  if (task == kQuestion) return Ask(caption, text);
  return SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, caption.c_str(), text.c_str(), nullptr);
}

bool ShowBox(const char* task, const std::string& caption, const std::string& text) {
  // The zero parts the two for ServeBox, which cuts at the first one; the caption can't contain
  // any itself.
  const std::string data = caption + '\0' + text;
  const int code = RunOwnProgram(task, data.data(), data.size());
  return code == -1 ? ShowBoxHere(task, caption, text) : code == kYes;
}

}  // namespace

bool ShowErrorBox(const std::string& caption, const std::string& text) noexcept {
  return HasDisplay() && ShowBox(kMessage, caption, text);
}

bool AskToGoOn(const std::string& caption, const std::string& text) {
  return HasDisplay() && ShowBox(kQuestion, caption, text);
}

// Empty when the task isn't a box or its data lack the separating zero.
std::optional<int> ServeBox(const OwnTask& task) {
  const size_t end = task.data.find('\0');
  if ((task.name != kMessage && task.name != kQuestion) || end == std::string::npos) return {};
  return ShowBoxHere(task.name, task.data.substr(0, end), task.data.substr(end + 1)) ? kYes : kNo;
}

FileChoice ChooseFile(const std::string& kind, const std::string& extensions) {
  if (!HasDisplay()) return {{}, "There is no display to choose a file on."};
  if (!SDL_InitSubSystem(SDL_INIT_EVENTS)) return {{}, SDL_GetError()};
  FileQuestion question{.kind = kind, .extensions = extensions};
  question.Ask();
  // The question lives on this function's stack, so there is no leaving before the answer.
  while (!question.answered) {  // some desktops answer through the event queue
    SDL_PumpEvents();
    SDL_Delay(10);
  }
  SDL_QuitSubSystem(SDL_INIT_EVENTS);
  return question.choice;
}

// One dialog at a time: until TakeChosenFile has collected the answer, further calls do nothing.
void OpenFileDialog(const std::string& kind, const std::string& extensions) {
  if (g_openDialog || !HasDisplay()) return;
  g_openDialog = new FileQuestion{.kind = kind, .extensions = extensions};
  g_openDialog->Ask();
}

std::optional<FileChoice> TakeChosenFile() {
  if (!g_openDialog || !g_openDialog->answered) return std::nullopt;
  // Clearing the pointer hands out each answer once and lets the next dialog open. The pointer has
  // no lock, so opening and taking belong on one thread.
  const std::unique_ptr<FileQuestion> question(std::exchange(g_openDialog, nullptr));
  return question->choice;
}

}  // namespace platform
