// Finds the newest release in the list that a code-hosting service gives out.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "platform/types.h"

// Major, minor, patch.
using ReleaseVersion = std::array<u32, 3>;

// "v0.1.10" is 0, 1, 10. What follows the numbers doesn't count, and missing ones are 0.
ReleaseVersion ParseReleaseVersion(std::string_view tag);

// The tag of the highest version in the service's reply; the first one of equals. Empty: no
// release. Never holds control characters.
std::string NewestReleaseTag(std::string_view reply);
