// The language that the user reads.
#pragma once

#include <string_view>

namespace platform {

// By its two letters, as "es". False when the system names no language.
bool UserReads(std::string_view language);

}  // namespace platform
