// Why a disc image can't be read. The text is for the player.
#pragma once

#include <stdexcept>
#include <string>

namespace vod {

enum class Failure {
  Unreadable,   // the file is missing, or reading it failed
  Damaged,      // its contents contradict themselves, end early or fail their hashes
  Unsupported,  // a form of image that has to be converted first
  KeyMissing,   // it is encrypted and there is no common key
  KeyWrong,     // the common key does not open it
};

class DiscError : public std::runtime_error {
 public:
  DiscError(Failure reason, const std::string& text) : std::runtime_error(text), failure(reason) {}

  const Failure failure;
};

}  // namespace vod
