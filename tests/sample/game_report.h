// What the sample game counted, as its last lines on the screen tell it.
#pragma once

#include <map>
#include <sstream>
#include <string>

#include "sample/guest/result_block.h"

using GameReport = std::map<u32, u32>;  // by Result::Word

inline GameReport ReadGameReport(const std::string& output) {
  GameReport report;
  std::istringstream lines(output);
  for (std::string line; std::getline(lines, line);) {
    u32 offset = 0, value = 0;
    if (std::sscanf(line.c_str(), "[sample] result %x %x", &offset, &value) == 2)
      report[Result::kBlock + offset] = value;
  }
  return report;
}
