// The list of guest functions (functions.txt) as records. Every generated table comes from it.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "platform/types.h"

struct GuestFunction {
  u32 address;
  u32 savedFprs;  // not 0: reached through a dispatch stub
  std::string name;
};

struct ModuleFunction {  // of a relocatable module
  u32 module;
  u32 address;  // nominal
  std::string name;
};

struct GuestText {
  std::string name;
  std::string words;
  u32 address;  // set when the executable's constants are laid out
};

struct FunctionList {
  std::vector<GuestFunction> functions;  // ascending addresses
  std::vector<ModuleFunction> moduleFunctions;
  std::vector<GuestText> texts;
};

// Throws std::runtime_error naming the line that is wrong.
FunctionList ReadFunctionList(const std::filesystem::path& file);
