/*
 * Builds the two JSON messages for the chat program from the inside out: small objects are filled
 * first and then added to the one around them. JsonObject leaves out empty texts, empty objects
 * and times that aren't positive, so callers needn't check for those.
 */
#include "overlay/discord_messages.h"

#include <fmt/format.h>

#include <string_view>

namespace DiscordPresence {
namespace {

// The two strings run in parallel: a line feed is found at index 2 of kShort, and index 2 of
// kLetters is n, which gives a backslash and n.
std::string EscapeJson(std::string_view text) {
  constexpr std::string_view kShort = "\b\t\n\f\r\"\\";
  constexpr std::string_view kLetters = "btnfr\"\\";
  std::string escaped;
  for (const char letter : text) {
    const size_t known = kShort.find(letter);
    if (known != kShort.npos) {
      escaped += '\\';
      escaped += kLetters[known];
    } else if (static_cast<u8>(letter) < 0x20) {
      // The cast in the condition keeps the bytes of UTF-8 letters, negative where char is signed,
      // from counting as control characters. Byte 0x1b is written as 001b after the u.
      escaped += fmt::format("\\u{:04x}", static_cast<u8>(letter));
    } else {
      escaped += letter;
    }
  }
  return escaped;
}

// An object that leaves out what is empty.
class JsonObject {
 public:
  // Takes finished JSON, so texts must come through AddText to be quoted and escaped.
  void Add(std::string_view key, const std::string& json) {
    text_ += fmt::format("{}\"{}\":{}", text_.empty() ? "" : ",", key, json);
  }
  void AddText(std::string_view key, const std::string& value) {
    if (!value.empty()) Add(key, '"' + EscapeJson(value) + '"');
  }
  void AddTime(std::string_view key, s64 seconds) {
    if (seconds > 0) Add(key, std::to_string(seconds));
  }
  void AddObject(std::string_view key, const JsonObject& object) {
    if (!object.text_.empty()) Add(key, object.Text());
  }
  std::string Text() const { return '{' + text_ + '}'; }

 private:
  std::string text_;
};

}  // namespace

std::string HandshakeMessage(const std::string& clientId) {
  JsonObject message;
  message.Add("v", "1");
  message.AddText("client_id", clientId);
  return message.Text();
}

std::string ActivityMessage(const Activity& activity, int processId) {
  JsonObject assets;
  assets.AddText("large_image", activity.large_image);
  assets.AddText("large_text", activity.large_text);
  assets.AddText("small_image", activity.small_image);
  assets.AddText("small_text", activity.small_text);
  JsonObject timestamps;
  timestamps.AddTime("start", activity.start);
  timestamps.AddTime("end", activity.end);
  JsonObject party;
  if (activity.party_size > 0 && activity.party_max > 0) {
    party.Add("size", fmt::format("[{},{}]", activity.party_size, activity.party_max));
  }

  JsonObject shown;
  shown.AddText("details", activity.details);
  shown.AddText("state", activity.state);
  shown.AddObject("assets", assets);
  shown.AddObject("timestamps", timestamps);
  shown.AddObject("party", party);
  // Added without a condition, so shown is never empty and AddObject below never drops the
  // activity.
  shown.Add("instance", "false");

  JsonObject arguments;
  arguments.Add("pid", std::to_string(processId));
  arguments.AddObject("activity", shown);
  JsonObject message;
  message.AddText("cmd", "SET_ACTIVITY");
  message.AddText("nonce", "oxbarrow");
  message.AddObject("args", arguments);
  return message.Text();
}

}  // namespace DiscordPresence
