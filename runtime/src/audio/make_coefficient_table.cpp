// Build tool: writes the table of coefficient_table.h to each file named on the command line.
#include <cmath>
#include <cstdio>
#include <fstream>

#include "platform/big_endian.h"

namespace {

constexpr int kBanks = 4;
constexpr int kPositions = 128;
constexpr s16 kOne = 0x7FFF;

// A smooth curve through the two inner samples (Catmull-Rom).
void WeightsAt(f64 t, f64 (&weights)[4]) {
  weights[0] = t * (-0.5 + t * (1 - 0.5 * t));
  weights[1] = 1 + t * t * (-2.5 + 1.5 * t);
  weights[2] = t * (0.5 + t * (2 - 1.5 * t));
  weights[3] = t * t * (-0.5 + 0.5 * t);
}

}  // namespace

int main(int argc, char** argv) {
  s16 table[kBanks][kPositions][4];
  for (int position = 0; position < kPositions; ++position) {
    f64 weights[4];
    WeightsAt(static_cast<f64>(position) / kPositions, weights);
    s16 taps[4];
    int rest = kOne;
    for (int i = 0; i < 4; ++i) {
      taps[i] = static_cast<s16>(std::lround(weights[i] * kOne));
      rest -= taps[i];
    }
    // Every position must be equally loud, or a steady tone would hum.
    taps[position < kPositions / 2 ? 1 : 2] += static_cast<s16>(rest);
    for (auto& bank : table) {
      for (int i = 0; i < 4; ++i) bank[position][i] = ByteSwap(taps[i]);
    }
  }
  for (int i = 1; i < argc; ++i) {
    std::ofstream file(argv[i], std::ios::binary);
    file.write(reinterpret_cast<const char*>(table), sizeof table);
    file.close();
    if (!file) {
      std::fprintf(stderr, "can't write %s\n", argv[i]);
      return 1;
    }
  }
}
