#include "disc/disc_picker.h"

#include <string>

#include "platform/dialogs.h"
#include "platform/environment.h"

std::filesystem::path KelvaneDiscPicker::Prompt(std::string_view message) {
  if (platform::IsSwitchedOn("OXBARROW_AUTOMATED_PROBE")) return {};  // nobody is there to answer
  if (!message.empty() && !platform::AskToGoOn("Disc image", std::string(message))) return {};
  const platform::FileChoice choice =
      platform::ChooseFile("Disc images", "iso;rvz;wbfs;gcz;wia;ciso");
  if (!choice.failure.empty()) platform::ShowErrorBox("Disc image", choice.failure);
  return choice.path;
}
