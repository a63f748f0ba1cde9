#include "network/socket_options.h"

#include <algorithm>
#include <cerrno>
#include <optional>

namespace NetworkHle {
namespace {

using platform::SocketOption;

constexpr u32 kSocketLevel = 0xFFFF;
constexpr u32 kTcpLevel = 6;

struct Known {
  u32 level, option;
  SocketOption native;
};
constexpr Known kOptions[] = {
    {kSocketLevel, 0x0004, SocketOption::ReuseAddress},
    {kSocketLevel, 0x0008, SocketOption::KeepAlive},
    {kSocketLevel, 0x0020, SocketOption::Broadcast},
    {kSocketLevel, 0x0100, SocketOption::OutOfBandInline},
    {kSocketLevel, 0x1001, SocketOption::SendBuffer},
    {kSocketLevel, 0x1002, SocketOption::ReceiveBuffer},
    {kSocketLevel, 0x1007, SocketOption::Error},
    {kSocketLevel, 0x1008, SocketOption::Type},
    {kSocketLevel, 0x1009, SocketOption::Error},  // the console's own number for it
    {kTcpLevel, 0x0001, SocketOption::NoDelay},
};

// Those that a game may set and read back, and that change nothing here: the host's sockets never
// wait, and leave to the host how data travels.
constexpr u32 kWithoutEffect[] = {
    0x0010,  // no routing
    0x0080,  // closing waits for unsent data
    0x1005,  // time limit for sending
    0x1006,  // and for receiving
};
static_assert(std::size(kWithoutEffect) == std::tuple_size_v<decltype(WiiSocket::keptOptions)>);

// Where the game's value is kept.
std::optional<size_t> FindKept(u32 level, u32 option) {
  const auto* const place = std::ranges::find(kWithoutEffect, option);
  if (level != kSocketLevel || place == std::end(kWithoutEffect)) return std::nullopt;
  return static_cast<size_t>(place - std::begin(kWithoutEffect));
}

const Known* Find(u32 level, u32 option) {
  const auto known = std::ranges::find_if(
      kOptions, [&](const Known& entry) { return entry.level == level && entry.option == option; });
  return known == std::end(kOptions) ? nullptr : known;
}

}  // namespace

int GetSocketOption(const WiiSocket& socket, u32 level, u32 option, s32& value) {
  if (const auto kept = FindKept(level, option)) {
    value = socket.keptOptions[*kept];
    return 0;
  }
  const Known* const known = Find(level, option);
  return known ? socket.native.GetOption(known->native, value) : ENOPROTOOPT;
}

int SetSocketOption(WiiSocket& socket, u32 level, u32 option, s32 value) {
  if (const auto kept = FindKept(level, option)) {
    socket.keptOptions[*kept] = value;
    return 0;
  }
  const Known* const known = Find(level, option);
  return known ? socket.native.SetOption(known->native, value) : ENOPROTOOPT;
}

}  // namespace NetworkHle
