// Refuses processors that cannot run this program, before they meet the first instruction that
// they don't know.
//
// Everything else is compiled for x86-64-v3; this unit alone for the first 64-bit processors. It
// must share no inline function with the rest, since the linker keeps only one copy of those: no
// standard library, no headers with code.
#pragma once

// Runs before all other initialisers of the program. Returns when the processor qualifies;
// otherwise says what is missing, on standard error and in a box, and ends the process with code 1.
void VrkHostCpuBaselineInit();

// Where the check takes its facts from.
struct ProcessorFacts {
  void (*cpuid)(unsigned leaf, unsigned subleaf, unsigned registers[4]);  // EAX, EBX, ECX, EDX
  unsigned long long (*xcr0)();  // asked only when the system supports the question
};

// Fixed and always terminated; text that doesn't fit is cut.
struct ProcessorCheckText {
  char text[1024];
  unsigned length;
};

// False: `missing` lists every missing feature, or names the system when the processor is fine.
bool ProcessorQualifies(const ProcessorFacts& facts, ProcessorCheckText& missing);
