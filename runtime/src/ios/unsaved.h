// Tells why the host doesn't take what the game saves: in the log once for each file and reason,
// and the first time in a run to the player. Main thread.
#pragma once

#include <filesystem>
#include <system_error>

// Says nothing of what the console would have refused, too: a file that isn't there, a name that is
// taken, a write to a file that was opened for reading.
void ReportUnsaved(const std::filesystem::path& file, std::error_code reason);
