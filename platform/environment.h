// Switches that developers, tests and the start script set in the environment.
#pragma once

#include <cstdlib>
#include <string_view>

namespace platform {

// True when the variable is exactly "1".
inline bool IsSwitchedOn(const char* variable) {
  const char* value = std::getenv(variable);
  return value && std::string_view(value) == "1";
}

}  // namespace platform
