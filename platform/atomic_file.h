// Whole files: read at once, and written so that they are either wholly old or wholly new,
// whatever interrupts the writing. What a killed writer left behind goes with the next process that
// writes into the folder.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>

namespace platform {

// All bytes of the file. std::errc::no_such_file_or_directory when there is none; on any error
// `contents` is empty.
std::error_code ReadWholeFile(const std::filesystem::path& path, std::string& contents);

// Replaces the file's contents through a temporary file beside it that is flushed to the disc
// and then renamed. A symbolic link stays one: its target is replaced. Keeps the permissions
// of an existing file. On an error the old file is untouched.
std::error_code ReplaceFile(const std::filesystem::path& path, std::string_view contents);

// Creates the file with these contents in the same way, but only when nothing of that name
// exists: otherwise std::errc::file_exists, and the existing one is untouched.
std::error_code CreateFileExclusively(const std::filesystem::path& path, std::string_view contents);
// The same for a secret: nobody but this user may read it.
std::error_code CreateSecretFile(const std::filesystem::path& path, std::string_view contents);

// Waits until the file's contents are on the disc. Nothing to do for what can't be flushed.
std::error_code FlushToDisc(const std::filesystem::path& path);

// Moves a finished file to a name that must still be free, and waits until the folder is on the
// disc. std::errc::file_exists when somebody else was first.
std::error_code MoveWithoutReplacing(const std::filesystem::path& from,
                                     const std::filesystem::path& to);

// Moves a file or folder to a name, in place of a file that has it. Flushes before and after: a
// crash leaves the old file or the new one, never a new name without its contents. Files, but not
// folders, also move to another file system; a crash can then leave the moved one at both places.
std::error_code MoveReplacing(const std::filesystem::path& from, const std::filesystem::path& to);

}  // namespace platform
