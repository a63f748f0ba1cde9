#include "cpu/processor_check.h"

#include <gtest/gtest.h>

#include <map>
#include <string>
#include <utility>

namespace {

using Leaf = std::pair<unsigned, unsigned>;  // leaf, register (0 EAX, 1 EBX, 2 ECX)

// Every bit that the check may ask for, as a processor of the right level has them.
const std::map<Leaf, unsigned> kComplete = {
    {{0x0, 0}, 0x16},
    {{0x80000000, 0}, 0x80000008},
    {{0x1, 2},
     1u | 1u << 9 | 1u << 13 | 1u << 19 | 1u << 20 | 1u << 23 | 1u << 12 | 1u << 22 | 1u << 27 |
         1u << 28 | 1u << 29},
    {{0x7, 1}, 1u << 3 | 1u << 5 | 1u << 8},
    {{0x80000001, 2}, 1u | 1u << 5},
};

std::map<Leaf, unsigned> s_processor;
unsigned long long s_xcr0;

void FakeCpuid(unsigned leaf, unsigned, unsigned registers[4]) {
  for (unsigned i = 0; i < 4; ++i) {
    const auto value = s_processor.find({leaf, i});
    registers[i] = value == s_processor.end() ? 0 : value->second;
  }
}
unsigned long long FakeXcr0() { return s_xcr0; }

TEST(ProcessorCheck, NamesWhatIsMissing) {
  constexpr const char* kSystem = "operating system support for AVX register state (XCR0 YMM bits)";
  struct Case {
    Leaf changed;
    unsigned clear;  // bits, or the whole highest leaf when it is ~0
    unsigned set;
    unsigned long long xcr0;
    const char* missing;  // "" = qualifies
  };
  const Case cases[] = {
      {{0x1, 2}, 0, 0, 7, ""},
      {{0x7, 1}, 1u << 5 | 1u << 8, 0, 7, "AVX2, BMI2"},
      {{0x1, 2}, 1u | 1u << 29, 0, 7, "SSE3, F16C"},
      {{0x80000001, 2}, ~0u, 0, 7, "LAHF-SAHF, LZCNT"},
      {{0x1, 2}, 1u << 27, 0, 7, "OSXSAVE"},
      // Leaves beyond the highest one answer with the data of another: they must not be read.
      {{0x0, 0}, ~0u, 1, 7, "BMI1, AVX2, BMI2"},
      {{0x80000000, 0}, ~0u, 0x80000000, 7, "LAHF-SAHF, LZCNT"},
      {{0x1, 2}, 0, 0, 2, kSystem},
      {{0x1, 2}, 0, 0, 4, kSystem},
  };
  for (const Case& c : cases) {
    s_processor = kComplete;
    s_processor[c.changed] = (s_processor[c.changed] & ~c.clear) | c.set;
    s_xcr0 = c.xcr0;
    ProcessorCheckText missing;
    const bool qualifies = ProcessorQualifies({FakeCpuid, FakeXcr0}, missing);
    EXPECT_STREQ(missing.text, c.missing);
    EXPECT_EQ(qualifies, std::string(c.missing).empty()) << c.missing;
  }
}

}  // namespace
