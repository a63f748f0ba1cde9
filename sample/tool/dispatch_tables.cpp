/*
 * Writes C++ sources that list the guest functions in the forms in which the runtime looks them
 * up. The writers share nothing but the list and each fills files of its own, so their order
 * doesn't matter. The dispatch table depends on the list's ascending addresses, while the
 * registration units take it in strides. Templates pass through a formatter, hence their doubled
 * braces.
 */
#include "tool/dispatch_tables.h"

#include "tool/source_file.h"

namespace {

constexpr u32 kRegistrationUnits = 16;
constexpr u32 kPageShift = 12;

void WriteDeclarations(const FunctionList& list, const std::filesystem::path& folder) {
  SourceFile file(folder / "guest_functions.h");
  file.Line("// Generated: the guest functions, and the targets that are called through a stub.");
  file.Line("#pragma once\n\n#include \"guest_dispatch.h\"\n");
  for (const GuestFunction& f : list.functions) {
    file.Line("extern \"C\" void func_{:08X}(CpuContext*);  // {}", f.address, f.name);
  }
  for (const ModuleFunction& f : list.moduleFunctions) {
    file.Line("extern \"C\" void rso{}_func_{:08X}(CpuContext*);  // {}", f.module, f.address,
              f.name);
  }
  file.Line("");
  for (const GuestFunction& f : list.functions) {
    if (f.savedFprs == 0) continue;
    file.Line("template <>\nstruct KnownTranslatedCpuTarget<0x{:08X}> {{", f.address);
    file.Line("  static constexpr TranslatedFunction kFunction = func_{:08X};", f.address);
    file.Line("  static constexpr u32 kFprSaveMask = 0x{:08X};\n}};", f.savedFprs);
  }
  file.Write();
}

void WriteRegistrationUnit(const FunctionList& list, u32 unit,
                           const std::filesystem::path& folder) {
  SourceFile file(folder / fmt::format("registration_{:02}.cpp", unit));
  file.Line("#include \"guest_functions.h\"\n\nnamespace {{\n");
  file.Line("constexpr BulkTranslatedFunctionRecord kRecords[] = {{");
  size_t count = 0;
  // Takes every sixteenth function, beginning at the unit's own number: unit 3 gets 3, 19, 35 and
  // so on. The units thus differ by one record at most and together hold each function once.
  for (size_t i = unit; i < list.functions.size(); i += kRegistrationUnits, ++count) {
    const GuestFunction& f = list.functions[i];
    file.Line("    {{0x{0:08X}, \"func_{0:08X}\", func_{0:08X}, 0, {1}, 0x{2:08X}, 0, 0, 0}},",
              f.address, f.savedFprs == 0 ? 1 : 0, f.savedFprs);
  }
  // C++ has no arrays without elements, so a unit left without functions gets one blank record,
  // while the count passed below stays 0.
  if (count == 0) file.Line("    {{}},");
  file.Line("}};\n");
  // Initialising the constant is what makes the call, at program start; the comma drops the call's
  // own result.
  file.Line(
      "[[maybe_unused]] const bool kRegistered = (RegisterBulkTranslatedFunctions(kRecords, {}), "
      "true);",
      count);
  file.Line("\n}}  // namespace");
  file.Write();
}

void WriteDispatchTable(const FunctionList& list, const std::filesystem::path& folder) {
  // Drops the top byte, so pages ascend with the list only while all functions lie in segment
  // 0x80. 0x80012690 is on page 0x012.
  const auto pageOf = [](const GuestFunction& f) { return (f.address >> kPageShift) & 0xFFF; };
  // Needs at least one function, and sorted addresses to make the first and last entries the
  // limits.
  const u32 firstPage = pageOf(list.functions.front());
  const u32 pageCount = pageOf(list.functions.back()) - firstPage + 1;

  SourceFile file(folder / "indirect_dispatch.cpp");
  file.Line("#include \"guest_functions.h\"\n\nnamespace {{\n");
  file.Line("constexpr RawDispatchRecord kEntries[] = {{");
  for (const GuestFunction& f : list.functions) {
    file.Line("    {{0x{0:08X}, func_{0:08X}, 0x{1:08X}, 0}},", f.address, f.savedFprs);
  }
  file.Line("}};\n\nconstexpr StaticIndirectDispatchPage kPages_80[] = {{");
  size_t next = 0;
  for (u32 page = firstPage; page < firstPage + pageCount; ++page) {
    // A page records where its functions start in kEntries and how many there are. Functions at
    // 0x80004000, 0x80004010 and 0x80006000 give {0, 2} for page 4, {0, 0} for the gap at page 5
    // and {2, 1} for page 6.
    const size_t first = next;
    while (next < list.functions.size() && pageOf(list.functions[next]) == page) ++next;
    file.Line("    {{{}, {}}},", next == first ? 0 : first, next - first);
  }
  file.Line("}};\n\nconstexpr StaticIndirectDispatchSegment kSegments[256] = {{");
  for (u32 segment = 0; segment < 256; ++segment) {
    if (segment == 0x80) {
      file.Line("    {{kPages_80, {}, {}}},", firstPage, pageCount);
    } else {
      file.Line("    {{nullptr, 0, 0}},");
    }
  }
  file.Line("}};\n");
  file.Line("constexpr StaticIndirectDispatchTable kTable = {{\"base\", kSegments, kEntries, {}}};",
            list.functions.size());
  file.Line(
      "[[maybe_unused]] const bool kRegistered = (RegisterStaticIndirectDispatchTable(&kTable), "
      "true);");
  file.Line("\n}}  // namespace");
  file.Write();
}

// Addresses and names go into two arrays that match by index, so both loops must walk the list in
// the same order.
void WriteSymbolMap(const FunctionList& list, const std::filesystem::path& folder) {
  SourceFile file(folder / "guest_symbols.cpp");
  file.Line("#include \"embedded_image.h\"\n");
  file.Line("const u64 kGuestMapSymbolCount = {};", list.functions.size());
  file.Line("const u32 kGuestMapSymbolAddresses[] = {{");
  for (const GuestFunction& f : list.functions) file.Line("    0x{:08X},", f.address);
  file.Line("}};\nconst char* const kGuestMapSymbolNames[] = {{");
  for (const GuestFunction& f : list.functions) file.Line("    \"{}\",", f.name);
  file.Line("}};");
  file.Write();
}

}  // namespace

void WriteDispatchTables(const FunctionList& list, const std::filesystem::path& folder) {
  WriteDeclarations(list, folder);
  for (u32 unit = 0; unit < kRegistrationUnits; ++unit) WriteRegistrationUnit(list, unit, folder);
  WriteDispatchTable(list, folder);
  WriteSymbolMap(list, folder);
}
