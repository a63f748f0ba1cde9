/*
 * Picks the highest version tag out of a raw reply by searching its text, without a JSON parser.
 * Each "tag_name" key is found in turn, its quoted value is cut out as a view into the reply, and
 * the tags are compared as arrays of three numbers. Only the winner is copied.
 */
#include "overlay/release_list.h"

#include <limits>
#include <optional>

namespace {

bool IsDigit(char letter) { return letter >= '0' && letter <= '9'; }

// Stops at the largest u32 instead of wrapping: 4294967295 with one more digit stays 4294967295,
// so an overlong number can't pass for a small one.
u32 AppendDigit(u32 number, char digit) {
  const u64 longer = u64{number} * 10 + static_cast<u64>(digit - '0');
  return longer > std::numeric_limits<u32>::max() ? std::numeric_limits<u32>::max()
                                                  : static_cast<u32>(longer);
}

// The text between the next two quotes behind a colon.
std::optional<std::string_view> StringValue(std::string_view text) {
  const size_t colon = text.find(':');
  if (colon == text.npos) return std::nullopt;
  const size_t opening = text.find('"', colon);
  if (opening == text.npos) return std::nullopt;
  const size_t closing = text.find('"', opening + 1);
  if (closing == text.npos) return std::nullopt;
  return text.substr(opening + 1, closing - opening - 1);
}

}  // namespace

ReleaseVersion ParseReleaseVersion(std::string_view tag) {
  ReleaseVersion version{};
  if (tag.size() > 1 && (tag[0] == 'v' || tag[0] == 'V')) tag.remove_prefix(1);
  size_t place = 0;
  for (const char letter : tag) {
    if (letter == '.') {
      ++place;
    } else if (!IsDigit(letter)) {
      break;
    } else if (place < version.size()) {
      version[place] = AppendDigit(version[place], letter);
    }
  }
  return version;
}

std::string NewestReleaseTag(std::string_view reply) {
  constexpr std::string_view kKey = "\"tag_name\"";
  std::string_view newest;
  for (size_t at = reply.find(kKey); at != reply.npos; at = reply.find(kKey, at + kKey.size())) {
    const auto tag = StringValue(reply.substr(at + kKey.size()));
    if (!tag) break;  // the reply ends here, and so do all later ones
    if (tag->empty()) continue;
    if (newest.empty() || ParseReleaseVersion(*tag) > ParseReleaseVersion(newest)) newest = *tag;
  }
  std::string clean(newest);
  // Without the cast, bytes above 0x7F would be negative where char is signed, and would be erased
  // too.
  std::erase_if(clean,
                [](char letter) { return static_cast<u8>(letter) < 0x20 || letter == 0x7F; });
  return clean;
}
