// Paths in folders that were made where letter case doesn't matter: a patch set names "Files/X.txt"
// and brings "files/x.txt".
#pragma once

#include <filesystem>

// The path below `folder`. Where a name of it is missing on the disc, the one that differs only in
// case takes its place. Any thread.
std::filesystem::path FindInAnyCase(const std::filesystem::path& folder,
                                    const std::filesystem::path& relative);
