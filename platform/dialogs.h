// Messages that the player must see, and questions, while the game has no window of its own.
//
// Boxes belong to a second start of this program where that is allowed (own_program.h): in a
// process of its own, a box survives whatever is wrong here, and an interrupt takes it away.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "platform/own_program.h"

namespace platform {

// Shows an error box with an OK button and waits until it is closed. False when there is no
// display to show it on: the caller's log line is then all that the player gets. Any thread.
bool ShowErrorBox(const std::string& caption, const std::string& text) noexcept;

// A message with OK and Cancel: true for OK. False without a display. Main thread.
bool AskToGoOn(const std::string& caption, const std::string& text);

// In that second start: shows the box and returns the exit code. Nothing for other tasks.
std::optional<int> ServeBox(const OwnTask& task);

struct FileChoice {
  std::filesystem::path path;  // empty: the player cancelled, or there was no dialog
  std::string failure;         // for the player: why there was none, and what helps
};

// Lets the player choose an existing file. `extensions` are separated by ";", without dots. Main
// thread; waits for the answer.
FileChoice ChooseFile(const std::string& kind, const std::string& extensions);

// The same for a program that goes on meanwhile and polls its window's events. Does nothing while
// such a dialog is open. Main thread.
void OpenFileDialog(const std::string& kind, const std::string& extensions);
std::optional<FileChoice> TakeChosenFile();  // once; nothing: no answer yet

}  // namespace platform
