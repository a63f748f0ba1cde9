/*
 * Offers two ways to choose a file: Prompt waits for the choice, while BeginPrompt opens a dialog
 * whose result TakeAnswer collects later. In an automated probe neither opens one.
 */
#include "disc/disc_picker.h"

#include <string>

#include "platform/dialogs.h"
#include "platform/environment.h"

namespace {

constexpr const char* kKind = "Disc images";
constexpr const char* kExtensions = "iso;rvz;wbfs;gcz;wia;ciso";

}  // namespace

std::filesystem::path KelvaneDiscPicker::Prompt(std::string_view message) {
  if (platform::IsSwitchedOn("OXBARROW_AUTOMATED_PROBE")) return {};  // nobody is there to answer
  if (!message.empty() && !platform::AskToGoOn("Disc image", std::string(message))) return {};
  const platform::FileChoice choice = platform::ChooseFile(kKind, kExtensions);
  // The failure is shown here because the caller gets only the path and couldn't tell it.
  if (!choice.failure.empty()) platform::ShowErrorBox("Disc image", choice.failure);
  return choice.path;
}

void KelvaneDiscPicker::BeginPrompt() {
  if (!platform::IsSwitchedOn("OXBARROW_AUTOMATED_PROBE"))
    platform::OpenFileDialog(kKind, kExtensions);
}

std::optional<platform::FileChoice> KelvaneDiscPicker::TakeAnswer() {
  return platform::TakeChosenFile();
}
