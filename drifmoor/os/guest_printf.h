// The console's printf, with arguments that are fetched one by one as the format asks for them.
//
// A conversion that the console doesn't know is copied as text. One whose width or precision is
// beyond all reason is dropped: both may come from the guest's registers.
#pragma once

#include <functional>
#include <string>

#include "platform/types.h"

namespace RuntimeHle {

// `written` receives the number of characters. guestString reads the text at a guest address.
std::string FormatGuestPrintf(const std::string& format, u64& written,
                              const std::function<u32()>& nextU32,
                              const std::function<u64()>& nextU64,
                              const std::function<f64()>& nextDouble,
                              const std::function<std::string(u32)>& guestString);

}  // namespace RuntimeHle
