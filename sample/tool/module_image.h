// The sample game's relocatable modules: what lies on the disc for the game to load, and the
// descriptors by which the runtime recognises it once it is loaded.
#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <vector>

#include "platform/types.h"
#include "tool/function_list.h"

struct ModulePlan {
  u32 number;
  std::string name;
  // Sections behind those in use. Two modules must differ in their layout: the runtime tells them
  // apart by it before it looks at their bytes.
  u32 emptySections;
  u32 colour;  // the constant that the module's code reads
};

inline const ModulePlan kModules[] = {
    {1, "SampleComets", 0, 0xFFD080FF},
    {3, "ScriptGUIScreenFrontEndUI", 1, 0x80C0FFFF},
};

// As the game's file: an image with addresses relative to its start, then the relocations.
std::vector<u8> BuildModuleFile(const ModulePlan& plan);

// A unit with the descriptors of all modules and the functions that the list names for them.
void WriteModuleDescriptors(const FunctionList& list, const std::filesystem::path& folder);
