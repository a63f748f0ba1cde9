// Carries changed settings into Config.toml beside the game. Parsing the file and waiting for the
// disc takes up to 150 ms on a busy machine, which the main thread would pay with a gap in the
// sound.
#pragma once

#include <string>
#include <string_view>

namespace RuntimeConfigFile {

// As WriteSetting(), soon. The changes arrive in their order; those that wait together are written
// at once. What can't be written is reported on standard error, counts until the program ends, and
// is tried again with the next change.
void WriteSettingSoon(std::string_view section, std::string_view key, std::string value);

// Returns when all of them are in the file. Every normal end of the program calls it. Any thread.
void FinishWritingSettings();

}  // namespace RuntimeConfigFile
