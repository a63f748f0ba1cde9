// The compression of the disc's files: bytes as they are, and copies of earlier ones. Any thread.
#pragma once

#include <span>

#include "platform/types.h"

enum class Yaz0Result {
  kDone,
  kReferenceBeforeOutput,
  kOutputOverrun,
  kInputEnds,
};

// `input` begins behind the file's header. Fills `output`, and nothing else when it fails midway.
Yaz0Result DecodeYaz0(std::span<const u8> input, std::span<u8> output);
