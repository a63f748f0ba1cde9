/*
 * Answers the game's questions about names without holding up the main thread. The Prepare
 * functions check the buffers and read the names from guest memory, then LookUp starts a detached
 * thread and returns a closure to be asked until that thread is done. Thread and closure share one
 * Lookup: the thread fills it and sets `done` last, and only then does the closure read it and
 * have its writer store the addresses in guest memory.
 */
#include "drifmoor/ios/name_requests.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <system_error>
#include <thread>

#include "network/console_errors.h"
#include "platform/name_lookup.h"
#include "platform/thread.h"

namespace {

using namespace NetworkHle;
using platform::NamedAddress;
using RuntimeHle::IoVector;

constexpr u32 kIPv4 = 2;

struct Lookup {
  const char* label;  // for the log
  s32 failure;        // the answer when there is no address
  platform::NameQuery query;
  std::vector<NamedAddress> found;  // the thread's until `done`
  std::string reason;
  std::atomic<bool> done{false};
};

// Never joined: the resolver may take longer than the player waits for the program to end. It
// touches nothing but the lookup, which both sides own.
bool Start(const std::shared_ptr<Lookup>& lookup) try {
  std::thread([lookup] {
    platform::NameCurrentThread("name lookup");
    lookup->found = platform::LookUpName(lookup->query, lookup->reason);
    // Must stay last. The atomic store makes `found` and `reason` visible to the main thread,
    // which reads neither before it sees true.
    lookup->done = true;
  }).detach();
  return true;
} catch (const std::system_error&) {
  // The system had no thread to give; LookUp then answers with the failure at once.
  return false;
}

// `write` stores the addresses and gives the answer.
LongRequest LookUp(const char* label, s32 failure, platform::NameQuery query,
                   std::function<s32(const std::vector<NamedAddress>&)> write) {
  // Sets the first three members in their order; the rest keep their defaults.
  const auto lookup = std::make_shared<Lookup>(label, failure, std::move(query));
  if (!Start(lookup)) return AnswerWith(failure);
  return [lookup, write = std::move(write)]() -> std::optional<s32> {
    if (!lookup->done) return std::nullopt;
    // An empty list counts as a failure, so `write` can rely on at least one address.
    if (!lookup->found.empty()) return write(lookup->found);
    const std::string& service = lookup->query.service;
    NetFail("dns %s '%s'%s%s FAILED gai=%s result=%d", lookup->label, lookup->query.host.c_str(),
            service.empty() ? "" : " service=", service.c_str(), lookup->reason.c_str(),
            lookup->failure);
    return lookup->failure;
  };
}

std::string ReadName(const IoVector& name) {
  constexpr u32 kLongest = 256;
  // A length of 0 means the game gave none, so up to 256 bytes are read.
  return ReadGuestCString(name.address, name.length == 0 ? kLongest : name.length);
}

// ---- The console's records, as they lie in the game's buffer. Pointers are guest addresses.

s32 WriteHostEntry(const IoVector& to, const std::string& name,
                   const std::vector<NamedAddress>& found) {
  // The name has 16 to 255, the addresses start at 272 and the pointers at 832. 71 pointers end at
  // 1116, and the empty one behind them at 1120, the size PrepareHostByName asks for.
  constexpr u32 kName = 16, kLongestName = 239, kAddresses = 272, kPointers = 832, kMost = 71;
  // The end of the name and of the pointer list aren't written below; they are the zeros left by
  // this.
  Clear(to);
  const u32 count = std::min(static_cast<u32>(found.size()), kMost);
  WriteGuestBytes(to.address + kName, to.length - kName, name.c_str(),
                  std::min<size_t>(name.size(), kLongestName));
  WriteWord(to, 0, to.address + kName);
  // With two addresses the pointers lie at 832 and 836, and this points to the empty one at 840.
  WriteWord(to, 4, to.address + kPointers + count * 4);  // no other names: the list's own end
  // Makes 0x00020004: the family in the upper half, the 4 bytes of an address in the lower.
  WriteWord(to, 8, kIPv4 << 16 | 4);
  WriteWord(to, 12, to.address + kPointers);
  for (u32 i = 0; i < count; ++i) {
    WriteWord(to, kAddresses + i * 4, found[i].address.host);
    WriteWord(to, kPointers + i * 4, to.address + kAddresses + i * 4);
  }
  return 0;
}

s32 WriteAddressChain(const IoVector& to, const std::vector<NamedAddress>& found) {
  // 35 entries of 32 bytes fill the first 1120 bytes; their addresses follow, 28 bytes apart.
  constexpr u32 kEntry = 32, kAddresses = 1120, kAddress = 28, kAddressLength = 16;
  Clear(to);
  // 1176 bytes have room for two addresses: 56 / 28. The test keeps the unsigned subtraction from
  // wrapping in a shorter buffer.
  const u32 room = to.length < kAddresses ? 0 : (to.length - kAddresses) / kAddress;
  const u32 count = std::min({static_cast<u32>(found.size()), room, u32{kAddresses / kEntry}});
  for (u32 i = 0; i < count; ++i) {
    const u32 entry = i * kEntry, address = kAddresses + i * kAddress;
    const u32 next = i + 1 < count ? to.address + entry + kEntry : 0;
    // Eight words make one entry. The seventh points to its address record, the eighth to the next
    // entry, or is 0 in the last.
    const u32 words[] = {0,
                         kIPv4,
                         static_cast<u32>(found[i].type),
                         static_cast<u32>(found[i].protocol),
                         kAddressLength,
                         0,
                         to.address + address,
                         next};
    for (u32 word = 0; word < std::size(words); ++word)
      WriteWord(to, entry + word * 4, words[word]);
    // Length, family and port in one word: port 80 gives 0x10020050.
    WriteWord(to, address, kAddressLength << 24 | kIPv4 << 16 | found[i].address.port);
    WriteWord(to, address + 4, found[i].address.host);
  }
  return 0;
}

}  // namespace

LongRequest PrepareHostByName(const IoVector& name, const IoVector& result) {
  constexpr s32 kFailed = -1;
  const std::string host = ReadName(name);
  if (!Accepts(result, 1120) || host.empty()) return AnswerWith(kFailed);
  // The writer copies `result` and `host`, since the caller's own may be gone when the thread is
  // done.
  return LookUp("gethostbyname", kFailed, {.host = host},
                [=](const auto& found) { return WriteHostEntry(result, host, found); });
}

LongRequest PrepareHostAddress(const IoVector& name, const IoVector& result) {
  // Here 1 is success and 0 failure, unlike in the two other requests.
  constexpr s32 kNoAddress = 0, kFound = 1;
  const std::string host = ReadName(name);
  if (!Accepts(result, 4) || host.empty()) return AnswerWith(kNoAddress);
  if (platform::ParseInternetHost(host)) return {};
  return LookUp("inet_aton", kNoAddress, {.host = host}, [=](const auto& found) {
    WriteWord(result, 0, found.front().address.host);
    return kFound;
  });
}

LongRequest PrepareAddressInfo(const GuestVectors& vectors) {
  constexpr s32 kFailed = -305;
  constexpr u32 kIPv6 = 23, kPassive = 1, kNumericHost = 4;
  const IoVector result = VectorAt(vectors.io, 0), hints = VectorAt(vectors.in, 2);
  // The whole result is checked, not just a minimum, because WriteAddressChain clears all of it.
  // Hints may be left out, but if given they need four words: flags, family, type and protocol.
  if (result.length == 0 || !Accepts(result, result.length) ||
      (hints.address != 0 && !Accepts(hints, 16))) {
    return AnswerWith(kBadRequest);
  }
  const auto text = [&](u32 index) {
    const IoVector vector = VectorAt(vectors.in, index);
    return ReadGuestCString(vector.address, vector.length);
  };
  platform::NameQuery query{.host = text(0), .service = text(1)};
  if (query.host.empty() && query.service.empty()) return AnswerWith(kFailed);
  if (hints.address != 0) {
    // WriteAddressChain stores IPv4 records only, so a question for IPv6 fails before a thread is
    // started.
    if (WordAt(hints, 4) == kIPv6) return AnswerWith(kFailed);
    query.passive = (WordAt(hints, 0) & kPassive) != 0;
    query.numericHost = (WordAt(hints, 0) & kNumericHost) != 0;
    query.type = static_cast<int>(WordAt(hints, 8));
    query.protocol = static_cast<int>(WordAt(hints, 12));
  }
  return LookUp("getaddrinfo", kFailed, std::move(query),
                [result](const auto& found) { return WriteAddressChain(result, found); });
}
