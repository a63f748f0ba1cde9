/*
 * Builds small relocatable modules from one fixed piece of machine code, both as files and as C++
 * descriptors. BuildModuleFile and WriteDescriptor both start from the sections that Sections lays
 * out for a plan, so the digests in the descriptors belong to the bytes in the files. The modules
 * share their code and relocation table; a plan varies the colour, number, name and count of empty
 * sections.
 */
#include "tool/module_image.h"

#include <cryptopp/sha.h>
#include <fmt/ranges.h>

#include "tool/big_endian_bytes.h"
#include "tool/source_file.h"

namespace {

constexpr u32 kNominalBase = 0x80690000;
constexpr u32 kHeaderSize = 0x58;
constexpr u32 kDataOffset = 0x100;
constexpr u32 kVariablesOffset = 0x120;  // all zero
constexpr u32 kSectionSize = 0x20;       // of both
constexpr u32 kImageSize = 0x140;

// The offsets in the comments are used again in kEpilog and kRelocations. Adding or removing a
// word shifts whatever follows, so both must be adjusted along with it.
constexpr u32 kCode[] = {
    // 00 prolog: hands the module's record to the game
    0x9421FFF0, 0x7C0802A6, 0x90010014, 0x3C600000, 0x38630000, 0x48000001, 0x80010014, 0x7C0803A6,
    0x38210010, 0x4E800020,
    // 28 epilog: takes it back
    0x9421FFF0, 0x7C0802A6, 0x90010014, 0x48000001, 0x80010014, 0x7C0803A6, 0x38210010, 0x4E800020,
    // 48 draw: asks for the colour
    0x9421FFF0, 0x7C0802A6, 0x90010014, 0x48000001, 0x80010014, 0x7C0803A6, 0x38210010, 0x4E800020,
    0x60000000,
    // 6C colour: reads it from the record
    0x3C600000, 0x38630000, 0x80630000, 0x4E800020};
constexpr u32 kEpilog = 0x28;

constexpr u32 kRegisterModule = 0x80012690;
constexpr u32 kForgetModule = 0x80012694;
constexpr u32 kSystemTime = 0x80012100;

enum Type : u32 { kWord = 1, kLow = 4, kHigh = 6, kCall = 10 };

// Ties the field at offset in section to the place addend within targetSection, or to
// absoluteTarget where absolute is 1. Fields of kLow and kHigh are the second half of an
// instruction: 0x0E lies in the word at 0x0C.
struct Relocation {
  u32 section, offset, type, targetSection, addend, absoluteTarget, absolute;
};
constexpr Relocation kRelocations[] = {
    {1, 0x0E, kHigh, 2, 0, 0, 0},
    {1, 0x12, kLow, 2, 0, 0, 0},
    {1, 0x54, kCall, 1, 0x6C, 0, 0},
    {1, 0x6E, kHigh, 2, 8, 0, 0},
    {1, 0x72, kLow, 2, 8, 0, 0},
    {2, 0x00, kWord, 1, 0x48, 0, 0},
    {2, 0x0C, kWord, 3, 0, 0, 0},
    {1, 0x14, kCall, 0, 0, kRegisterModule, 1},
    {1, 0x34, kCall, 0, 0, kForgetModule, 1},
    {2, 0x04, kWord, 0, 0, kSystemTime, 1},
};

struct Section {
  u32 offset;  // in the image; 0: an empty section
  std::vector<u8> bytes;
};

// The code follows the section table, which takes eight bytes a row. It is 0x7C bytes long and
// must end by kDataOffset: without empty sections it fills 0x78 to 0xF4, with one 0x80 to 0xFC,
// and a second would push it into the record.
u32 CodeOffset(const ModulePlan& plan) { return kHeaderSize + (4 + plan.emptySections) * 8; }

std::vector<Section> Sections(const ModulePlan& plan) {
  BigEndianBytes code;
  for (const u32 word : kCode) code.Put(word);
  BigEndianBytes record(kSectionSize);
  // The code reads the colour from here: the relocations at 0x6E and 0x72 carry the addend 8.
  record.PutAt<u32>(0x08, plan.colour);
  record.PutAt<u32>(0x10, plan.number);
  std::vector<Section> sections = {{},
                                   {CodeOffset(plan), code.Bytes()},
                                   {kDataOffset, record.Bytes()},
                                   {kVariablesOffset, std::vector<u8>(kSectionSize)}};
  sections.resize(sections.size() + plan.emptySections);
  return sections;
}

// Over the bytes that no loader changes. The fields of the file hold zeros but for the
// instructions' own bits, which count.
std::string Digest(Section section, u32 number) {
  // Works on a copy of the section, so the caller's bytes stay as they are. Fields of kCall aren't
  // cleared, since they share their word with bits of the instruction: 0x48000001 is hashed as it
  // stands.
  for (const Relocation& relocation : kRelocations) {
    if (relocation.section != number) continue;
    u8* const field = section.bytes.data() + relocation.offset;
    if (relocation.type == kWord) StoreBigEndian<u32>(field, 0);
    if (relocation.type == kLow || relocation.type == kHigh) StoreBigEndian<u16>(field, 0);
  }
  u8 digest[CryptoPP::SHA256::DIGESTSIZE];
  CryptoPP::SHA256().CalculateDigest(digest, section.bytes.data(), section.bytes.size());
  return fmt::format("{:02x}", fmt::join(digest, ""));
}

void WriteDescriptor(const ModulePlan& plan, const FunctionList& list, SourceFile& file) {
  const std::vector<Section> sections = Sections(plan);
  file.Line("constexpr KelvaneRsoSection kSections_{}[] = {{", plan.number);
  for (u32 i = 0; i < sections.size(); ++i) {
    file.Line("    {{0x{:08X}, 0x{:X}, \"{}\"}},", kNominalBase + sections[i].offset,
              sections[i].bytes.size(), Digest(sections[i], i));
  }
  file.Line("}};\nconstexpr KelvaneRsoFunction kFunctions_{}[] = {{", plan.number);
  // Counted while writing, as the list mixes the functions of different modules.
  u32 functions = 0;
  for (const ModuleFunction& f : list.moduleFunctions) {
    if (f.module != plan.number) continue;
    file.Line("    {{0x{1:08X}, rso{0}_func_{1:08X}}},", f.module, f.address);
    ++functions;
  }
  file.Line("}};\nconstexpr KelvaneRsoModule kModule_{} = {{", plan.number);
  file.Line("    {}, 0x{:X}, 1, 0, 0x{:X}, \"{}\", \"\",", plan.number, kImageSize,
            CodeOffset(plan), plan.name);
  file.Line("    kSections_{0}, {1}, kRelocations, {2}, kFunctions_{0}, {3}}};\n", plan.number,
            sections.size(), std::size(kRelocations), functions);
}

}  // namespace

std::vector<u8> BuildModuleFile(const ModulePlan& plan) {
  const std::vector<Section> sections = Sections(plan);
  // The image starts at its full size, filled with zeros, so the Put calls at the end append the
  // relocations from 0x140 on, the value that the header holds at 0x30.
  BigEndianBytes file(kImageSize);
  file.PutAt<u32>(0x08, static_cast<u32>(sections.size()));
  file.PutAt<u32>(0x0C, kHeaderSize);
  file.PutAt<u32>(0x18, 1);
  file.PutAt<u32>(0x24, CodeOffset(plan));
  file.PutAt<u32>(0x28, CodeOffset(plan) + kEpilog);
  file.PutAt<u32>(0x30, kImageSize);
  file.PutAt<u32>(0x34, static_cast<u32>(std::size(kRelocations)));
  for (u32 i = 0; i < sections.size(); ++i) {
    file.PutAt<u32>(kHeaderSize + i * 8, sections[i].offset);
    file.PutAt<u32>(kHeaderSize + i * 8 + 4, static_cast<u32>(sections[i].bytes.size()));
    // Writes nothing for an empty section, so its offset of 0 leaves the header intact.
    file.PutAt(sections[i].offset, sections[i].bytes);
  }
  for (const Relocation& r : kRelocations) {
    for (const u32 word :
         {r.section, r.offset, r.type, r.targetSection, r.addend, r.absoluteTarget, r.absolute}) {
      file.Put(word);
    }
  }
  return file.Bytes();
}

void WriteModuleDescriptors(const FunctionList& list, const std::filesystem::path& folder) {
  SourceFile file(folder / "module_descriptors.cpp");
  file.Line("#include \"guest_functions.h\"\n#include \"rso_modules.h\"\n\nnamespace {{\n");
  file.Line("constexpr KelvaneRsoRelocation kRelocations[] = {{");
  for (const Relocation& r : kRelocations) {
    file.Line("    {{{}, 0x{:X}, {}, {}, 0x{:X}, 0x{:08X}, {}}},", r.section, r.offset, u32{r.type},
              r.targetSection, r.addend, r.absoluteTarget, r.absolute);
  }
  file.Line("}};\n");
  // Plan numbers must differ, because they tell apart the generated names kSections_, kFunctions_
  // and kModule_.
  for (const ModulePlan& plan : kModules) WriteDescriptor(plan, list, file);
  file.Line("}}  // namespace\n");
  file.Line("const KelvaneRsoModule* const g_kelvaneRuntimeRsoModules[] = {{");
  for (const ModulePlan& plan : kModules) file.Line("    &kModule_{},", plan.number);
  file.Line("}};\nconst u64 g_kelvaneRuntimeRsoModuleCount = {};", std::size(kModules));
  file.Write();
}
