// What host code linked into the program (a mod) can ask of a run before the game starts.
//
// Register on the main thread before the guest's entry point runs; invalid input is ignored. The
// lists are returned without a copy: their readers run after registration is over.
// Ranges of guest code are registered through executable_ranges.h.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "platform/types.h"

namespace RecompMod {

struct RiivolutionOptionSelection {
  std::string option;
  std::string choice;
  u32 value;
};

struct MemoryReservation {
  u32 start;
  u32 end;  // exclusive
  std::string label;

  bool operator==(const MemoryReservation&) const = default;
};

// Functions that change guest memory, run once each: after it is laid out, and after the game's
// first module is loaded. They run without a lock and may register more, which then don't run.
void RegisterMemoryInitializer(void (*initializer)());
void RegisterPostRelInitializer(void (*initializer)());
void RunMemoryInitializers();
void RunPostRelInitializers();

// Folders whose files lie over those of the disc. Relative to the program's folder.
void RegisterDvdOverlayRoot(const std::string& path);
const std::vector<std::filesystem::path>& DvdOverlayRoots();

// A patch file and what is chosen in it. The last registration counts.
void RegisterRiivolutionXml(const char* path);
const std::string& RiivolutionXml();
void RegisterRiivolutionOption(const char* option, const char* choice, u32 value);
const std::vector<RiivolutionOptionSelection>& RiivolutionOptionSelections();

// Guest memory that the game's heap must leave alone.
void RegisterMemoryReservation(u32 start, u32 end, const std::string& label);
const std::vector<MemoryReservation>& MemoryReservations();

}  // namespace RecompMod
