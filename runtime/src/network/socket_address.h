// A socket's address as the console lays it out: length, family, port and IPv4 address.
#pragma once

#include "network/guest_vectors.h"
#include "platform/socket.h"

namespace NetworkHle {

inline constexpr u32 kSocketAddressSize = 8;

// Length and family are ignored: there is only one. The buffer must accept it.
platform::InternetAddress ReadWiiSockAddr(const RuntimeHle::IoVector& buffer, u32 offset);
// Nothing happens when the buffer is too short.
void WriteWiiSockAddr(const RuntimeHle::IoVector& buffer, const platform::InternetAddress& address);

}  // namespace NetworkHle
