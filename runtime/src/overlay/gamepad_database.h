// gamecontrollerdb.txt in the user's data folder: SDL's mapping lines for controllers that it
// doesn't know. Main thread.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace controller_mapping_wizard {

std::filesystem::path MappingDbPath();

// Tells SDL all lines. Without a file nothing happens.
void LoadPersistedMappings();

// Keeps the line, in place of an earlier one for the same device. False: not written.
bool StoreMapping(const std::string& line);
// The same on text.
std::string WithMapping(std::string_view file, std::string_view line);

}  // namespace controller_mapping_wizard
