// The sample game's executable as the console's loader would place it: sections with their guest
// addresses. Its code sections hold no real code, since every function is translated.
#pragma once

#include <filesystem>
#include <span>

#include "tool/asset_pack.h"
#include "tool/function_list.h"

// Gives every text its guest address, then writes the sections and where texts and assets lie in
// them.
void WriteExecutableImage(FunctionList& list, const AssetPack& assets,
                          const std::filesystem::path& folder);
