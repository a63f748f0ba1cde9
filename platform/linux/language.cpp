#include "platform/language.h"

#include <cstdlib>

namespace platform {

std::string UserLocale() {
  for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
    const char* value = std::getenv(variable);
    if (value && *value) return value;
  }
  return {};
}

bool UserReads(std::string_view language) {
  const std::string locale = UserLocale();
  return locale.substr(0, locale.find_first_of("_.@")) == language;
}

}  // namespace platform
