// The growing pieces of one shader module. Each part of the generator appends to them in turn;
// build_shader puts them into the module's frame.
#pragma once

#include <fmt/format.h>

#include <iterator>
#include <string>

#include "platform/types.h"

namespace ochre::gx {

struct ShaderText {
  std::string extensions;  // of the language; before all else
  std::string structures;  // before `struct Uniform`
  std::string bindings;
  std::string vertexOutputs;     // members of `struct VertexOutput`
  std::string vertexParameters;  // of vs_main, behind the vertex index
  std::string vertexBody;
  std::string fragmentInputs;  // registers, rasterised colours, coordinates, texture samples
  std::string fragmentBody;    // combiner stages, then the pixel pipeline
  std::string fragmentResult = "@location(0) vec4f";
  std::string fragmentReturn = "\n    return prev;";

  u32 TakeLocation() { return nextLocation_++; }

 private:
  u32 nextLocation_ = 0;
};

template <class... Args>
void Append(std::string& text, fmt::format_string<Args...> format, Args&&... args) {
  fmt::vformat_to(std::back_inserter(text), format, fmt::make_format_args(args...));
}

}  // namespace ochre::gx
