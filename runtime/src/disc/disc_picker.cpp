#include "disc/disc_picker.h"

#include <cstdlib>
#include <string>

#include "platform/dialogs.h"

std::filesystem::path KelvaneDiscPicker::Prompt(std::string_view message) {
  const char* probe = std::getenv("OXBARROW_AUTOMATED_PROBE");
  if (probe && std::string_view(probe) == "1") return {};  // nobody is there to answer
  if (!message.empty() && !platform::AskToGoOn("Disc image", std::string(message))) return {};
  return platform::ChooseFile("Disc images", "iso;rvz;wbfs;gcz;wia;ciso");
}
