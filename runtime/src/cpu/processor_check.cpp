/*
 * Checks at start-up that the processor and the operating system support x86-64-v3, and ends the
 * process with a message if they don't. An early constructor starts the check, which asks CPUID
 * for the highest leaves, walks a table of feature bits and gathers the names of missing ones.
 * Only when none is missing does it ask XCR0 whether the system keeps the AVX registers. The facts
 * come through function pointers, so the judgement itself doesn't depend on the machine it runs
 * on.
 */
#include "cpu/processor_check.h"

#include <cpuid.h>

#include "platform/early_report.h"

namespace {

// The values index the register arrays, so they must match the order in which ReadCpuid fills
// them.
enum Register { kEax, kEbx, kEcx, kEdx };

// Tells where CPUID reports a feature: the leaf and subleaf to ask, the result register and the
// bit in it.
struct Feature {
  const char* name;
  unsigned leaf;
  unsigned subleaf;
  Register result;
  int bit;
  // True for the one entry whose bit also decides whether XCR0 may be read.
  bool marksOsxsave;
};

constexpr Feature kFeatures[] = {
    // x86-64-v2
    {"SSE3", 0x1, 0, kEcx, 0, false},
    {"SSSE3", 0x1, 0, kEcx, 9, false},
    {"CMPXCHG16B", 0x1, 0, kEcx, 13, false},
    {"SSE4.1", 0x1, 0, kEcx, 19, false},
    {"SSE4.2", 0x1, 0, kEcx, 20, false},
    {"POPCNT", 0x1, 0, kEcx, 23, false},
    {"LAHF-SAHF", 0x80000001, 0, kEcx, 0, false},
    // x86-64-v3
    {"FMA", 0x1, 0, kEcx, 12, false},
    {"MOVBE", 0x1, 0, kEcx, 22, false},
    {"OSXSAVE", 0x1, 0, kEcx, 27, true},
    {"AVX", 0x1, 0, kEcx, 28, false},
    {"F16C", 0x1, 0, kEcx, 29, false},
    {"BMI1", 0x7, 0, kEbx, 3, false},
    {"AVX2", 0x7, 0, kEbx, 5, false},
    {"BMI2", 0x7, 0, kEbx, 8, false},
    {"LZCNT", 0x80000001, 0, kEcx, 5, false},
};

constexpr unsigned kExtendedLeaves = 0x80000000;
// Bits 1 and 2 of XCR0, the SSE and AVX state.
constexpr unsigned long long kSseAndAvxState = 6;

// Adds to what is already there, so length must be valid on entry. The last byte is kept for the
// terminator.
void Append(ProcessorCheckText& out, const char* text) {
  while (*text != '\0' && out.length < sizeof out.text - 1) out.text[out.length++] = *text++;
  out.text[out.length] = '\0';
}

void ReadCpuid(unsigned leaf, unsigned subleaf, unsigned registers[4]) {
  __cpuid_count(leaf, subleaf, registers[kEax], registers[kEbx], registers[kEcx], registers[kEdx]);
}

unsigned long long ReadXcr0() {
  unsigned low, high;
  // The intrinsic would need the unit to be compiled for processors that have the instruction.
  __asm__ volatile("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
  // xgetbv returns its 64 bits split over EDX and EAX. It faults unless OSXSAVE is set, so it must
  // not run before that bit has been seen.
  return (static_cast<unsigned long long>(high) << 32) | low;
}

[[noreturn]] void ReportUnsupportedCpu(const char* missing) {
  ProcessorCheckText report{};
  Append(report,
         "This build needs a processor that supports the x86-64-v3 instruction set.\n\n"
         "Missing on this machine: ");
  Append(report, missing);
  Append(report,
         "\n\nx86-64-v3 covers Intel Core processors from Haswell (4th generation, 2013) onward "
         "and AMD processors from Excavator (2015) onward.");
  WriteStdErrEarly("[runtime] ");
  WriteStdErrEarly(report.text);
  WriteStdErrEarly("\n");
  ShowErrorBoxEarly("Skelmar_3 PC - Unsupported Processor", report.text);
  EndProcessEarly(1);
}

// 101 is the first priority that programs may use.
[[gnu::constructor(101)]] void VrkHostCpuBaselineCtor() { VrkHostCpuBaselineInit(); }

}  // namespace

bool ProcessorQualifies(const ProcessorFacts& facts, ProcessorCheckText& missing) {
  // The caller may pass an uninitialised text, so it is made empty before the first Append.
  missing.length = 0;
  missing.text[0] = '\0';

  unsigned registers[4];
  // Leaves 0 and 0x80000000 return the highest leaf of their range in EAX. A higher leaf isn't
  // asked, since a processor may answer it with unrelated data; its features count as missing.
  facts.cpuid(0, 0, registers);
  const unsigned maxBasic = registers[kEax];
  facts.cpuid(kExtendedLeaves, 0, registers);
  const unsigned maxExtended = registers[kEax];

  bool osxsave = false;
  for (const Feature& feature : kFeatures) {
    // The top bit tells the ranges apart: 0x80000001 is measured against maxExtended, 0x7 against
    // maxBasic.
    const unsigned maxLeaf = (feature.leaf & kExtendedLeaves) != 0 ? maxExtended : maxBasic;
    bool present = false;
    if (feature.leaf <= maxLeaf) {
      facts.cpuid(feature.leaf, feature.subleaf, registers);
      present = ((registers[feature.result] >> feature.bit) & 1) != 0;
    }
    if (present) {
      osxsave = osxsave || feature.marksOsxsave;
    } else {
      if (missing.length != 0) Append(missing, ", ");
      Append(missing, feature.name);
    }
  }
  if (missing.length != 0) return false;
  // Both bits are required: an XCR0 of 7 passes, 3 lacks the AVX bit and fails. Testing osxsave
  // first keeps xcr0 from being called without it.
  if (osxsave && (facts.xcr0() & kSseAndAvxState) == kSseAndAvxState) return true;
  Append(missing, "operating system support for AVX register state (XCR0 YMM bits)");
  return false;
}

void VrkHostCpuBaselineInit() {
  const ProcessorFacts thisMachine{ReadCpuid, ReadXcr0};
  ProcessorCheckText missing;
  if (!ProcessorQualifies(thisMachine, missing)) ReportUnsupportedCpu(missing.text);
}
