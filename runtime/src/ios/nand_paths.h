// From a path on the console's flash file system to the file on the host.
//
// Console paths begin at the root ("/title/...") or else at the running title's data folder; "\"
// separates like "/", and ".." never leads out of the root. A patch set can move the title's data
// folder elsewhere. Main thread.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// Empty for a null or empty path.
std::filesystem::path TranslateNandPath(const char* consolePath);

// For a path without ".", ".." and backslashes.
std::filesystem::path BuildHostNandPath(std::string_view consolePath);

// For log lines.
std::string HostPathText(const std::filesystem::path& path);
