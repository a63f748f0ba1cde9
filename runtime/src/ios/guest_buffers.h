// What a request names in guest memory: buffers, texts and arrays of buffers.
#pragma once

#include <string>

#include "platform/types.h"

namespace RuntimeHle {

// One buffer of a request with several: two big-endian words in guest memory.
struct IoVector {
  u32 address;
  u32 length;
};

}  // namespace RuntimeHle

// The buffer is named, and lies in guest memory as a whole.
bool IsGuestBuffer(u32 address, u64 length);

// The buffer takes so many bytes.
bool Accepts(const RuntimeHle::IoVector& buffer, u64 size);

// Entry `index` of the array. Check the array first.
RuntimeHle::IoVector ReadIosVector(u32 array, u32 index);

// Up to the first zero, the first byte that is no guest memory, or `maximum` bytes.
std::string ReadGuestCString(u32 address, u64 maximum);

// False, and nothing written, when the destination is too short or not guest memory.
bool WriteGuestBytes(u32 destination, u32 destinationLength, const void* bytes, u64 count);
