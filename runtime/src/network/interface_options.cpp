/*
 * Answers questions about the network interface: hardware address, IPv4 addresses, route, name
 * servers and single numbers. Each option goes to a writer that fills the first buffer, and for
 * tables also stores the size in the second. A buffer the game left out has no room, so writes to
 * it are skipped.
 */
#include "network/interface_options.h"

#include <algorithm>

#include "ios/console_settings.h"
#include "platform/socket.h"

namespace NetworkHle {
namespace {

using RuntimeHle::IoVector;

// Public name servers.
constexpr u32 kFirstResolver = 0x01010101;    // 1.1.1.1
constexpr u32 kSecondResolver = 0x09090909;   // 9.9.9.9
constexpr u32 kFallbackAddress = 0xC0A80102;  // 192.168.1.2

void WriteHardwareAddress(const IoVector& output) {
  const auto& address = RuntimeConsoleIdentity::Current().macAddress;
  // A short buffer gets the first bytes of the address, an empty one nothing.
  const u64 size = std::min<u64>(address.size(), output.length);
  if (size != 0) WriteGuestBytes(output.address, output.length, address.data(), size);
}

// Address, network mask and broadcast address.
void WriteAddresses(const IoVector& output, const IoVector& length) {
  const u32 address = ResolveDefaultInterfaceIp();
  WriteWord(length, 0, 12);
  WriteWord(output, 0, address);
  if (output.length < 12) return;
  WriteWord(output, 4, 0xFFFFFF00);
  WriteWord(output, 8, address | 0xFF);
}

// A table of one entry, the way out. The game tells where it wants it.
void WriteRoutes(const IoVector& output, const IoVector& length) {
  constexpr u32 kEntry[] = {0, 0, 0, 1, 0, 0};
  // The place is read from the output buffer itself, so this must happen before the entry is
  // written, which may cover that word.
  const u32 place = Accepts(output, 8) ? WordAt(output, 4) : 0;
  // The place comes from the game, so the sum is made in 64 bits. The entry takes 24 bytes: at
  // place 32 the buffer must hold 56, and 56 is the length reported. If it doesn't fit, nothing is
  // written and the length is the place alone.
  const bool fits = Accepts(output, u64{place} + sizeof kEntry);
  for (u32 i = 0; fits && i < std::size(kEntry); ++i) WriteWord(output, place + i * 4, kEntry[i]);
  WriteWord(length, 0, fits ? place + static_cast<u32>(sizeof kEntry) : place);
}

// Options answered by one fixed number; an unlisted one reads as 0.
u32 PlainValue(u32 option) {
  switch (option) {
    case 0x1005: return 1;
    case 0x3001: return 16;
    case 0x4002: return 1;
    case 0x4005: return 32;
    case 0x6003:
    case 0x600A:
    case 0x600C: return 0x80;
    case 0xB002: return 2;
    default: return 0;
  }
}

}  // namespace

u32 ResolveDefaultInterfaceIp() {
  int error = 0;
  platform::Socket probe(platform::SocketFamily::IPv4, platform::kDatagramSocket, 0, error);
  // Nothing is sent: this only has the system choose the way.
  if (error == 0) error = probe.Connect({kFirstResolver, 53});
  platform::InternetAddress own;
  // Asked after connecting, because until then a datagram socket has no particular local address.
  // An error in any step skips the later ones and leads to the fallback.
  if (error == 0) error = probe.LocalAddress(own);
  return error == 0 ? own.host : kFallbackAddress;
}

void GetInterfaceOption(u32 option, const std::vector<IoVector>& io) {
  const IoVector output = VectorAt(io, 0), length = VectorAt(io, 1);
  switch (option) {
    case 0x1004: return WriteHardwareAddress(output);
    case 0x4003: return WriteAddresses(output, length);
    case 0x4006: return WriteRoutes(output, length);
    case 0xB003:
      WriteWord(output, 0, kFirstResolver);
      WriteWord(output, 4, kSecondResolver);
      return;
    default: WriteWord(output, 0, PlainValue(option));
  }
}

}  // namespace NetworkHle
