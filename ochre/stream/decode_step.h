// What one command's handler tells the decoding loop.
#pragma once

#include <string>

#include "ochre/stream/byte_reader.h"

namespace ochre::gx::fifo {

enum class Step {
  Next,
  Drop,   // the rest of the buffer cannot be understood
  Leave,  // return to the caller behind this command
  Retry,  // return to the caller before this command
};

// A message that malformed data could repeat for ever is logged this often.
class ReportLimit {
 public:
  explicit constexpr ReportLimit(u32 limit) : left_(limit) {}
  bool Allows() { return left_ != 0 && left_-- != 0; }

 private:
  u32 left_;
};

// The bytes around `marked`, for messages: " 00 61[0f] 13".
std::string HexDump(const ByteReader& reader, u32 first, u32 end, u32 marked);

}  // namespace ochre::gx::fifo
