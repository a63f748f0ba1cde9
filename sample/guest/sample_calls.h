// What guest code of the sample game asks of its host side and of its own check record.
#pragma once

#include "guest.h"

// Host functions at guest addresses, reached like any computed call.
inline constexpr u32 kPrintFunction = 0x80013FF0;   // text r3, values r4 and r5
inline constexpr u32 kOptionFunction = 0x80013FF4;  // r3 = value of option r3

enum SampleOption : u32 {
  kStageOption,      // how many stages to run, 0 = all
  kFramesOption,     // end after so many frames, 0 = never
  kAutopilotOption,  // 1: plays by itself, with fixed steps
  kFaultOption,      // a deliberate failure, for tests of the reports
  kOptionCount,
};

// What the fault option asks for.
enum SampleFault : u32 { kTrap = 1, kCallOfNothing, kNarrowRegisterRead };

inline u32 Option(CpuContext* c, SampleOption option) {
  r(3) = option;
  ICALL(kOptionFunction);
  return r(3);
}

// A player's game begins at once; only tests have time for checks that last.
inline bool IsTestRun(CpuContext* c) {
  return Option(c, kStageOption) != 0 || Option(c, kAutopilotOption) != 0;
}

inline void Print(CpuContext* c, u32 text, u32 first, u32 second) {
  r(3) = text;
  r(4) = first;
  r(5) = second;
  ICALL(kPrintFunction);
}

// Counts one check, and reports it when the value is not the expected one.
inline void Check(CpuContext* c, u32 id, u32 value, u32 expected) {
  r(3) = id;
  r(4) = value;
  r(5) = expected;
  CALL(80012060);
}
inline void Check64(CpuContext* c, u32 id, u64 value, u64 expected) {
  Check(c, id, static_cast<u32>(value >> 32), static_cast<u32>(expected >> 32));
  Check(c, id, static_cast<u32>(value), static_cast<u32>(expected));
}
