// Packages all that helps to find a problem: picture, transcript, crash files, settings, save and a
// description of the machine, in a folder and in an archive beside it.
//
// One report at a time, on a thread of its own; the game goes on. The status is for the player and
// stays until the next report.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>

namespace BugReport {

// What only those above know.
struct Sources {
  std::string version, author;
  std::string forum;    // the address where reports are discussed; empty: there is none
  std::string gpu;      // graphics cards
  std::string display;  // width x height
  std::filesystem::path saveFolder;
  // Asks for the next picture as a BMP file, which appears when it is complete.
  void (*captureFrame)(const char* path) = nullptr;
};

// Does nothing while a report is being written. Any thread.
void Create(std::string_view trigger, Sources sources);
bool IsWriting();
bool SavedLast();         // the last report holds all there is
std::string Status();     // empty before the first report
std::string Directory();  // of all reports

// What kept the renderer from writing this picture, which it can't tell itself. Success: nothing is
// known.
std::error_code ObstacleForPicture(const std::filesystem::path& file);

}  // namespace BugReport
