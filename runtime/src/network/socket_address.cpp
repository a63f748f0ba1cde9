/*
 * Converts socket addresses between guest memory and the host's form.
 */
#include "network/socket_address.h"

namespace NetworkHle {

platform::InternetAddress ReadWiiSockAddr(const RuntimeHle::IoVector& buffer, u32 offset) {
  // The cast drops the upper half, length and family, and leaves the port.
  return {WordAt(buffer, offset + 4), static_cast<u16>(WordAt(buffer, offset))};
}

void WriteWiiSockAddr(const RuntimeHle::IoVector& buffer,
                      const platform::InternetAddress& address) {
  // This is 0x08020000; with port 80 the first word becomes 0x08020050.
  constexpr u32 kLengthAndFamily = kSocketAddressSize << 24 | 2 << 16;
  if (!Accepts(buffer, kSocketAddressSize)) return;
  WriteWord(buffer, 0, kLengthAndFamily | address.port);
  WriteWord(buffer, 4, address.host);
}

}  // namespace NetworkHle
