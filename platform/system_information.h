// What machine this is, in words for a log. Any thread; nothing here fails, "Unknown" stands for
// what the system doesn't tell.
#pragma once

#include <string>

#include "platform/types.h"

namespace platform {

std::string ProcessorName();
std::string SystemName();  // distribution and kernel
u64 MemoryBytes();
u64 AvailableMemoryBytes();  // without swapping

}  // namespace platform
