#include "platform/language.h"

#include <cstdlib>

namespace platform {

bool UserReads(std::string_view language) {
  for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
    const char* value = std::getenv(variable);
    if (!value || !*value) continue;
    const std::string_view locale = value;
    return locale.substr(0, locale.find_first_of("_.@")) == language;
  }
  return false;
}

}  // namespace platform
