/*
 * Lays out the memory image of the sample's executable and writes it as C++ arrays, together with
 * headers that tell where texts and assets ended up. The assets are joined and measured first,
 * then the sections are built. On the way Constants stores each text's address in the list, so the
 * header of texts can only be written afterwards. The section table takes its sizes from the
 * arrays themselves.
 */
#include "tool/executable_image.h"

#include <stdexcept>

#include "tool/big_endian_bytes.h"
#include "tool/source_file.h"

namespace {

constexpr u32 kRodata = 0x80575F80;
constexpr u32 kData = 0x8058F180;
constexpr u32 kDataEnd = 0x805C07E0;  // the game's zero-initialised data begins here
constexpr u32 kSwitchTable = 0x80575FA0;
constexpr u32 kTexts = 0x80576000;

constexpr u32 kReturnInstruction = 0x4E800020;

// The program that the game hands to the sound processor. The host recognises it by its bytes.
constexpr u8 kSoundProgram[32] = {0xBA, 0x01, 0x05, 0x00, 0x07, 0x00, 0x04, 0x02, 0x02};

// Where the four-way switch finds its cases: three places inside itself and one that leaves it.
constexpr u32 kSwitchCases[4] = {0x80012044, 0x80012048, 0x8001204C, 0x80012050};

struct Section {
  const char* name;
  const char* array;
  u32 address;
  std::vector<u8> bytes;
};

std::vector<u8> Constants(FunctionList& list) {
  BigEndianBytes bytes;
  bytes.PutAt(0, kSoundProgram);
  // The table starts at 0x20, right behind the 32 bytes of the sound program, and ends at 0x30.
  for (u32 i = 0; i < 4; ++i) bytes.PutAt<u32>(kSwitchTable - kRodata + i * 4, kSwitchCases[i]);
  // Fills up to 0x80 with zeros so that the first text lands exactly on kTexts.
  bytes.Grow(kTexts - kRodata);
  for (GuestText& text : list.texts) {
    // Taken before the text is appended, while the size still equals its offset. Each text ends in
    // a zero and is padded to a word: after five letters at 0x80576000 the next one begins at
    // 0x80576008.
    text.address = kRodata + static_cast<u32>(bytes.Size());
    bytes.PutAt(bytes.Size(), text.words);
    bytes.Put<u8>(0);
    bytes.AlignTo(4);
  }
  return bytes.Bytes();
}

std::vector<u8> Returns(size_t count) {
  BigEndianBytes code;
  for (size_t i = 0; i < count; ++i) code.Put(kReturnInstruction);
  return code.Bytes();
}

}  // namespace

void WriteExecutableImage(FunctionList& list, const AssetPack& assets,
                          const std::filesystem::path& folder) {
  const std::vector<u8> data = assets.Bytes();
  // There is room for 0x31660 bytes; more would run into the zero-initialised data. The check
  // comes before the sources are written.
  if (data.size() > kDataEnd - kData)
    throw std::runtime_error("the assets don't fit into the executable");

  // Holds 32 zeros rather than nothing, because each section becomes a C++ array, which needs at
  // least one element.
  const std::vector<u8> empty(32);
  // Code sizes are given in bytes and divided by four for the instructions: 0x26C0 bytes make
  // 2,480 returns and end at 0x800066C0, where extab starts.
  const Section sections[] = {
      {"_init", "kData__init", 0x80004000, Returns(0x26C0 / 4)},
      {"_text", "kData__text", 0x80006EA0, Returns(0x100 / 4)},
      {"extab", "kData_extab", 0x800066C0, empty},
      {"extabindex", "kData_extabindex", 0x80006A20, empty},
      {"_ctors", "kData__ctors", 0x80575680, empty},
      {"_dtors", "kData__dtors", 0x80575F40, empty},
      {"_rodata", "kData__rodata", kRodata, Constants(list)},
      {"_data", "kData__data", kData, data},
      {"_sdata", "kData__sdata", 0x806781C0, empty},
      {"_sdata2", "kData__sdata2", 0x8067E9C0, empty},
  };

  SourceFile source(folder / "embedded_image.cpp");
  source.Line("#include \"embedded_image.h\"\n\nnamespace {{\n");
  for (const Section& section : sections) {
    source.Line("constexpr u8 {}[] = {{", section.array);
    source.Bytes(section.bytes);
    source.Line("}};");
  }
  source.Line("\nconstexpr EmbeddedSection kSections[] = {{");
  for (const Section& section : sections) {
    source.Line("    {{\"{0}\", 0x{1:08X}, {2}, sizeof {2}}},", section.name, section.address,
                section.array);
  }
  source.Line("}};\n\n}}  // namespace\n");
  source.Line(
      "extern \"C\" void InitializeDataSections() {{ LoadEmbeddedSections(kSections, "
      "std::size(kSections)); }}");
  source.Line(
      "extern \"C\" bool IsDataSectionsInitialized() {{ return EmbeddedSectionsLoaded(); }}\n");
  source.Line("const char* const kVrkSetupVersion = \"\";\n");
  source.Line("const RuntimeProductDescriptor& RuntimeProduct::Active() {{");
  source.Line(
      "  static constexpr RuntimeProductDescriptor descriptor{{0, \"Lantern Garden\"}};\n  return "
      "descriptor;\n}}");
  source.Write();

  SourceFile texts(folder / "guest_texts.h");
  texts.Line("// Generated: where the executable's texts lie in guest memory.");
  texts.Line("#pragma once\n\n#include \"platform/types.h\"\n");
  for (const GuestText& text : list.texts)
    texts.Line("inline constexpr u32 k{} = 0x{:08X};", text.name, text.address);
  texts.Write();

  SourceFile places(folder / "guest_assets.h");
  places.Line(
      "// Generated: where the game's art lies. Offsets hold in the executable's copy and in the "
      "disc's file.");
  places.Line("#pragma once\n\n#include \"platform/types.h\"\n\nnamespace Assets {{\n");
  places.Line("inline constexpr u32 kEmbedded = 0x{:08X};", kData);
  places.Line("inline constexpr u32 kSize = 0x{:X};\n", data.size());
  // In the executable's copy, an asset's guest address is kEmbedded plus its offset: 0x40 means
  // 0x8058F1C0. The size is the asset's own, without the padding up to the next one.
  for (const Asset& asset : assets.Assets()) {
    places.Line("inline constexpr u32 k{} = 0x{:X};", asset.name, asset.offset);
    places.Line("inline constexpr u32 k{}Size = 0x{:X};", asset.name, asset.size);
  }
  places.Line("\n}}  // namespace Assets");
  places.Write();
}
