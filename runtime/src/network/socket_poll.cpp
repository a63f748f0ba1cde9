#include "network/socket_poll.h"

#include "network/socket_table.h"

namespace NetworkHle {
namespace {

constexpr u32 kEntrySize = 12;
constexpr u32 kLongestList = 299;
constexpr u32 kEvents = 4;  // offsets in an entry
constexpr u32 kReturnedEvents = 8;

// The console's bits are those of platform::Socket::Event, and one more.
constexpr u32 kCanBeWanted =
    platform::Socket::kReadNormal | platform::Socket::kReadBand | platform::Socket::kWriteNormal;
constexpr u32 kNoSuchSocket = 0x80;

struct Entry {
  u32 place;
  u32 told;  // the events that the game hears of
};

// A datagram socket isn't told that nobody listens at the other end.
u32 EventsToldOf(const WiiSocket& socket) {
  return socket.type == platform::kDatagramSocket ? ~u32{platform::Socket::kError} : ~0u;
}

}  // namespace

s32 PollWiiSockets(const RuntimeHle::IoVector& list) {
  if (list.length > kLongestList || !Accepts(list, list.length / kEntrySize * kEntrySize)) {
    return kBadRequest;
  }
  std::vector<platform::PolledSocket> polled;
  std::vector<Entry> entries;
  std::vector<u32> missing;
  for (u32 at = 0; at + kEntrySize <= list.length; at += kEntrySize) {
    if (const WiiSocket* const socket = GetWiiSocket(WordAt(list, at))) {
      polled.push_back({&socket->native, WordAt(list, at + kEvents) & kCanBeWanted});
      entries.push_back({at, EventsToldOf(*socket)});
    } else {
      missing.push_back(at);
    }
  }

  int ready = 0;
  const int error = polled.empty() ? 0 : platform::PollSockets(polled, ready);
  for (size_t i = 0; i < polled.size(); ++i) {
    const u32 told = polled[i].happened & entries[i].told;
    if (told == 0 && polled[i].happened != 0) --ready;
    WriteWord(list, entries[i].place + kReturnedEvents, told);
  }
  for (const u32 at : missing) WriteWord(list, at + kReturnedEvents, kNoSuchSocket);
  const s32 absent = static_cast<s32>(missing.size());
  if (error != 0 && absent != 0) return absent;
  return SocketResult(error, ready + absent);
}

}  // namespace NetworkHle
