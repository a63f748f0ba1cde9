#include "ios/guest_buffers.h"

#include <cstring>

#include "guest_memory.h"

bool IsGuestBuffer(u32 address, u64 length) {
  return address != 0 && Memory::Contains(address, length);
}

bool Accepts(const RuntimeHle::IoVector& buffer, u64 size) {
  return buffer.length >= size && IsGuestBuffer(buffer.address, size);
}

RuntimeHle::IoVector ReadIosVector(u32 array, u32 index) {
  return {Memory::Read32(array + 8 * index), Memory::Read32(array + 8 * index + 4)};
}

std::string ReadGuestCString(u32 address, u64 maximum) {
  std::string text;
  if (address == 0) return text;
  for (; text.size() < maximum && Memory::Contains(address, 1); ++address) {
    const char letter = static_cast<char>(Memory::Read8(address));
    if (letter == 0) break;
    text += letter;
  }
  return text;
}

bool WriteGuestBytes(u32 destination, u32 destinationLength, const void* bytes, u64 count) {
  if (destinationLength < count || !IsGuestBuffer(destination, count)) return false;
  std::memcpy(Memory::GetPointer(destination, count), bytes, count);
  return true;
}
