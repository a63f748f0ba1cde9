// The language that the user reads.
#pragma once

#include <string>
#include <string_view>

namespace platform {

// As the system names it, "es_ES.UTF-8"; empty when it names none.
std::string UserLocale();
// By its two letters, as "es". False when the system names no language.
bool UserReads(std::string_view language);

}  // namespace platform
