// The disc in the drive: chosen at start, then the same until the process ends.
#pragma once

#include <exception>
#include <filesystem>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

class DiscStartError : public std::exception {
 public:
  DiscStartError(const char* crashReason, std::string text)
      : reason(crashReason), text_(std::move(text)) {}
  const char* what() const noexcept override { return text_.c_str(); }

  const char* const reason;  // names the crash file

 private:
  std::string text_;  // for the player
};

namespace CurrentDisc {

// Asks the player for an image, telling why; empty: the player gave up.
using AskForImage = std::function<std::filesystem::path(std::string_view message)>;

// Opens the extracted folder or the image that the settings name, and lays the patch sets over it.
// Asks when there is no image or it can't be used, and keeps the answer in the settings once it
// works. Returns the table of files. Throws DiscStartError. Main thread, once, with guest memory
// laid out.
std::vector<u8> Insert(const AskForImage& ask);

// Reads the game's partition. Throws std::runtime_error when the disc can't be read. Any thread.
void Read(u64 offset, std::span<u8> out);

}  // namespace CurrentDisc
