// When images reached the window, and what it cost. Any thread.
#pragma once

#include "ochre.h"

namespace ochre::present {

void record_successful_present(bool repeated);
u64 present_count();
u64 last_present_nanos();
OchrePresentTiming present_timing();

// Nanoseconds that one frame spent in each stage; reported every ten seconds.
struct PresentCost {
  u64 queue, acquire, encode, submit, present;
};
void add_encode_cost(u64 nanos);  // sealing and encoding
void add_present_cost(const PresentCost& cost);

}  // namespace ochre::present
