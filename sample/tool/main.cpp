// samplegen <function list> <folder of generated sources> <disc image>
//
// Makes all that a recompiler would make from a real game: the tables of guest functions, the
// executable's image and, since no player owns this game's disc, the disc too.
#include <cstdio>
#include <exception>

#include "tool/art/art.h"
#include "tool/disc_image.h"
#include "tool/dispatch_tables.h"
#include "tool/executable_image.h"
#include "tool/module_image.h"
#include "tool/source_file.h"

int main(int count, char** arguments) {
  if (count != 4) {
    std::fputs("usage: samplegen <function list> <source folder> <disc image>\n", stderr);
    return 2;
  }
  try {
    FunctionList list = ReadFunctionList(arguments[1]);
    const std::filesystem::path sources = arguments[2];
    const AssetPack art = BuildArt();
    WriteExecutableImage(list, art, sources);
    WriteDispatchTables(list, sources);
    WriteModuleDescriptors(list, sources);
    std::vector<DiscFile> files = {{"assets.bin", art.Bytes()}};
    for (const ModulePlan& module : kModules) {
      files.push_back({fmt::format("mod{}.rso", module.number), BuildModuleFile(module)});
    }
    WriteIfChanged(arguments[3], BuildDiscImage(files));
    return 0;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "samplegen: %s\n", error.what());
    return 1;
  }
}
