// The sound processor's table of interpolation coefficients: four banks of 128 positions between
// two samples, each with the weights of the four samples around it. Ours is made by the build, and
// lies beside the program as "dsp_coef.bin" or, in a build folder, below runtime/assets/dsp.
#pragma once

#include <array>

#include "platform/types.h"

namespace AxDspHle {

using CoefficientTable = std::array<s16, 2048>;

// Throws std::runtime_error when the file is missing or isn't a table.
CoefficientTable LoadCoefficientTable();

}  // namespace AxDspHle
