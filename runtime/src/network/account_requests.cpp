/*
 * Gathers a request that a game writes to its account server in pieces and hands it on once it is
 * whole. The plain and the secure path each decide whether a write belongs to such a request, then
 * append it to the pending text, whose header tells how much must follow. Pending text that isn't
 * empty marks a request under way, so every write of a connection must come with the same string.
 * The check for unencrypted hosts stands apart from this and looks at the product and the name.
 */
#include "network/account_requests.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <optional>

#include "embedded_image.h"

namespace NetworkHle {
namespace {

constexpr std::string_view kAccountHosts[] = {"nas.", "account."};
constexpr std::string_view kGameServices[] = {"available", "lobby", "ranking", "matchmaking"};
constexpr std::string_view kServiceDomain = ".tinselback.example";

constexpr std::string_view kLineEnd = "\r\n";
constexpr std::string_view kHeaderEnd = "\r\n\r\n";

std::string Lower(std::string_view text) {
  std::string lower(text);
  for (char& letter : lower) {
    // Changes ASCII letters only and so doesn't depend on the locale.
    if (letter >= 'A' && letter <= 'Z') letter = static_cast<char>(letter + ('a' - 'A'));
  }
  return lower;
}

bool IsAccountHost(const std::string& lowerName) {
  return std::ranges::any_of(kAccountHosts,
                             [&](std::string_view host) { return lowerName.starts_with(host); });
}

bool BeginsOrContinues(const std::string& pending, std::span<const u8> data) {
  constexpr std::string_view kBegin = "POST /ac ";
  if (data.empty()) return false;
  const std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
  // The first write must hold the whole beginning, since a shorter one is passed on and not
  // remembered. Once something is pending, any further data belongs to it.
  return !pending.empty() || text.starts_with(kBegin);
}

// Empty when the text is no number of 64 bits.
std::optional<u64> ParseLength(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t");
  if (first == text.npos) return std::nullopt;
  text = text.substr(first, text.find_last_not_of(" \t") - first + 1);
  u64 length = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), length);
  // A sign, a number too large for 64 bits or text after the digits all fail here: " 42 " gives
  // 42, "4 2" nothing.
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return length;
}

// How long the whole request is, as its header tells. One without a length, or with a damaged one,
// is as long as it is by now: the server shall judge it.
u64 LengthOfRequest(std::string_view header) {
  std::optional<u64> body;
  for (size_t at = 0; at < header.size();) {
    // The header comes without its final line end, so the last line ends where the text does.
    const size_t end = std::min(header.find(kLineEnd, at), header.size());
    const std::string_view line = header.substr(at, end - at);
    at = end + kLineEnd.size();
    const size_t colon = line.find(':');
    if (colon == line.npos || Lower(line.substr(0, colon)) != "content-length") continue;
    const auto length = ParseLength(line.substr(colon + 1));
    // A repeated length is accepted if it says the same; two different ones make the header
    // damaged.
    if (!length || (body && *body != *length)) return 0;
    body = length;
  }
  if (!body) return 0;
  const u64 before = header.size() + kHeaderEnd.size();
  // A header of 100 bytes with a body of 50 needs 100 + 4 + 50 = 154. A sum that would overflow
  // becomes the largest number, as wrapping would make the request look whole too early.
  return *body > std::numeric_limits<u64>::max() - before ? std::numeric_limits<u64>::max()
                                                          : before + *body;
}

bool IsWhole(const std::string& request) {
  constexpr size_t kLargest = 16384;
  // Puts a bound on what is held: past 16384 bytes the text is sent on, finished or not.
  if (request.size() > kLargest) return true;
  const size_t end = request.find(kHeaderEnd);
  return end != request.npos &&
         request.size() >= LengthOfRequest(std::string_view(request).substr(0, end));
}

}  // namespace

AccountWrite AccumulateNasRequest(std::string& pending, std::span<const u8> data,
                                  std::string& gathered) {
  pending.append(reinterpret_cast<const char*>(data.data()), data.size());
  if (!IsWhole(pending)) return AccountWrite::Held;
  gathered = std::move(pending);
  // A moved-from string may still hold text, which would make the next write look like a
  // continuation.
  pending.clear();
  return AccountWrite::Replaced;
}

AccountWrite PreparePlainNasTcpWrite(WiiSocket& socket, std::span<const u8> data,
                                     std::string& gathered) {
  constexpr u16 kWebPort = 80;
  const bool isWeb =
      socket.type == platform::kStreamSocket && socket.peer && socket.peer->port == kWebPort;
  // No host name is known here, so port and request line decide.
  if (!isWeb || !BeginsOrContinues(socket.accountRequest, data)) return AccountWrite::Unchanged;
  return AccumulateNasRequest(socket.accountRequest, data, gathered);
}

AccountWrite PrepareNasSslWrite(std::string_view hostName, std::string& pending,
                                std::span<const u8> data, std::string& gathered) {
  if (!IsAccountHost(Lower(hostName)) || !BeginsOrContinues(pending, data)) {
    return AccountWrite::Unchanged;
  }
  return AccumulateNasRequest(pending, data, gathered);
}

bool IsTinselbackPlaintextSslHost(std::string_view hostName) {
  constexpr u32 kModDistribution = 1;
  if (RuntimeProduct::Active().id != kModDistribution) return false;
  const std::string name = Lower(hostName);
  if (IsAccountHost(name)) return true;
  return std::ranges::any_of(kGameServices, [&](std::string_view service) {
    const std::string whole = std::string(service) + std::string(kServiceDomain);
    // The dot lets a subdomain match, but not a longer label such as "mylobby".
    return name.starts_with(whole) || name.find('.' + whole) != name.npos;
  });
}

}  // namespace NetworkHle
