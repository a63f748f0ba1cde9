/*
 * Turns parsed TOML data into typed, checked settings, and settings back into text for the file
 * and the log. Read() passes data through a Convert overload and Accepts() into stored_. Set()
 * goes through Preview(), which stores the value and tells the follower, and then hands the
 * TomlText() form to the writer. An empty stored_ makes readers fall back to the default. stored_
 * is shared between threads and is touched only under mutex_, while apply_ is set and called
 * without it.
 */
#include "config/setting.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <type_traits>

#include "config/config_file.h"
#include "config/config_places.h"
#include "config/setting_writer.h"

namespace {

using Strings = std::vector<std::string>;
using Data = AnySetting::Data;

// ---- From TOML's types to ours. Empty: another type, or too large for ours.

void Convert(const Data& data, std::optional<bool>& out) {
  if (const bool* value = std::get_if<bool>(&data)) out = *value;
}

template <typename Integer>
requires std::is_integral_v<Integer>
void Convert(const Data& data, std::optional<Integer>& out) {
  // Checked before the cast, which would otherwise wrap: for u32, -1 and 4294967296 both leave out
  // empty.
  const s64* value = std::get_if<s64>(&data);
  if (!value || *value < s64{std::numeric_limits<Integer>::min()} ||
      *value > s64{std::numeric_limits<Integer>::max()}) {
    return;
  }
  out = static_cast<Integer>(*value);
}

void Convert(const Data& data, std::optional<f32>& out) {
  f64 value = 0;
  if (const f64* number = std::get_if<f64>(&data)) {
    value = *number;
  } else if (const s64* integer = std::get_if<s64>(&data)) {
    value = static_cast<f64>(*integer);
  } else {
    return;
  }
  // Infinity and 1e39 are refused here. NaN compares false and passes; Accepts() then refuses it
  // if the setting has a range.
  if (!(std::abs(value) > f64{std::numeric_limits<f32>::max()})) out = static_cast<f32>(value);
}

void Convert(const Data& data, std::optional<std::string>& out) {
  if (const std::string* value = std::get_if<std::string>(&data)) out = *value;
}

void AppendTrimmed(Strings& list, std::string_view text) {
  const auto isSpace = [](char character) {
    return std::isspace(static_cast<unsigned char>(character)) != 0;
  };
  while (!text.empty() && isSpace(text.front())) text.remove_prefix(1);
  while (!text.empty() && isSpace(text.back())) text.remove_suffix(1);
  if (!text.empty()) list.emplace_back(text);
}

// A list may also be one text with semicolons.
void Convert(const Data& data, std::optional<Strings>& out) {
  Strings list;
  if (const std::string* value = std::get_if<std::string>(&data)) {
    std::string_view rest = *value;
    // Runs once more after the last semicolon, with whatever remains. "a; b;;" gives a and b, as
    // AppendTrimmed drops the empty pieces.
    for (size_t end = 0; end != std::string_view::npos;) {
      end = rest.find(';');
      AppendTrimmed(list, rest.substr(0, end));
      if (end != std::string_view::npos) rest.remove_prefix(end + 1);
    }
  } else if (const Strings* elements = std::get_if<Strings>(&data)) {
    for (const std::string& element : *elements) AppendTrimmed(list, element);
  } else {
    return;
  }
  // An empty list is still a value and replaces the fallback; only data of another type leaves out
  // empty.
  out = list;
}

// ---- From our types to TOML's text

std::string TomlText(bool value, const char*) { return value ? "true" : "false"; }
// 1.0 comes out as "1", which TOML reads as an integer. It still loads, because the f32 Convert
// takes integers too.
std::string TomlText(f32 value, const char* format) {
  // As few digits as an ordinary number needs.
  return fmt::format(fmt::runtime(std::string_view(format) == "{}" ? "{:g}" : format), value);
}
std::string TomlText(const std::string& value, const char*) {
  return RuntimeConfigFile::FormatString(value);
}
std::string TomlText(const Strings& value, const char*) {
  return RuntimeConfigFile::FormatStrings(value);
}
template <typename Integer>
std::string TomlText(Integer value, const char* format) {
  return fmt::format(fmt::runtime(format), value);
}

template <typename T>
std::optional<T> FromEnvironment(const char* variable) {
  // For types other than bool the result is empty, even if the terms name a variable.
  if constexpr (std::is_same_v<T, bool>) {
    const char* value = variable ? std::getenv(variable) : nullptr;
    if (value && std::string_view(value) == "0") return false;
    if (value && std::string_view(value) == "1") return true;
  }
  return std::nullopt;
}

// Every line of the text as a comment.
std::string Commented(std::string_view text) {
  std::string result;
  while (!text.empty()) {
    const size_t end = std::min(text.find('\n'), text.size());
    result.append("# ").append(text.substr(0, end)) += '\n';
    // The last line may lack its newline; end + 1 would then go past the text, which remove_prefix
    // doesn't allow.
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return result;
}

}  // namespace

std::string AnySetting::Place() const {
  return fmt::format("[{}] {} in {}", section, key,
                     RuntimeConfigFile::PathToUtf8(RuntimeConfigFile::ResolveConfigPath()));
}

// The base is initialized first, so it reads key before terms is moved from. It keeps views, so
// the characters behind the section's name and the key must outlive the setting.
template <typename T>
Setting<T>::Setting(const SettingSection& section, SettingTerms<T> terms)
    : AnySetting(section, terms.key), terms_(std::move(terms)) {}

template <typename T>
T Setting<T>::Value() const {
  const std::optional<T> forced = FromEnvironment<T>(terms_.variable);
  return forced ? *forced : Configured();
}

template <typename T>
T Setting<T>::Configured() const {
  return Stored().value_or(terms_.fallback);
}

// Returns a copy made under the lock, so a reader can't see a text or list while it is being
// replaced.
template <typename T>
std::optional<T> Setting<T>::Stored() const {
  const std::lock_guard lock(mutex_);
  return stored_;
}

// Choices take precedence: when there are some, the range isn't looked at.
template <typename T>
bool Setting<T>::Accepts(const T& value) const {
  if (!terms_.choices.empty()) {
    return std::find(terms_.choices.begin(), terms_.choices.end(), value) != terms_.choices.end();
  }
  return !terms_.range || (value >= terms_.range->first && value <= terms_.range->second);
}

template <typename T>
bool Setting<T>::Preview(T value) {
  // A setting that clamps must have a range, as it is dereferenced unchecked. With 0 to 1, a value
  // of 1.5 becomes 1 and is accepted.
  if (terms_.clamps) {
    // In this order what is no number becomes the upper end.
    value = std::max(terms_.range->first, std::min(terms_.range->second, value));
  }
  if (!Accepts(value)) return false;
  {
    const std::lock_guard lock(mutex_);
    stored_ = value;
  }
  // Called after the lock is released, because Value() takes the same mutex and would deadlock.
  // The follower gets Value(), so an override from the environment still wins over the new choice.
  if (apply_) apply_(Value());
  return true;
}

template <typename T>
bool Setting<T>::Set(T value) {
  if (!Preview(std::move(value))) return false;
  // Writes Configured() rather than the argument or Value(): the file gets the clamped number, and
  // an override from the environment doesn't end up in it.
  RuntimeConfigFile::WriteSettingSoon(section, key, TomlText(Configured(), terms_.format));
  return true;
}

// Calls apply at once, so it must not be empty. It replaces an earlier follower.
template <typename T>
void Setting<T>::Follow(std::function<void(const T&)> apply) {
  apply_ = std::move(apply);
  apply_(Value());
}

// Unlike Preview(), this neither clamps nor tells the follower. A number outside the range leaves
// the setting unset, even if an earlier Read() had stored one.
template <typename T>
bool Setting<T>::Read(const Data& data) {
  std::optional<T> value;
  Convert(data, value);
  if (value && !Accepts(*value)) value.reset();
  const std::lock_guard lock(mutex_);
  stored_ = std::move(value);
  return stored_.has_value();
}

// An example takes precedence over listed and is written commented out, so the new file suggests
// the key without setting it.
template <typename T>
std::string Setting<T>::NewFileText() const {
  const std::string assignment = std::string(key) + " = ";
  if (terms_.example) return Commented(terms_.comment) + "# " + assignment + terms_.example + '\n';
  if (!terms_.listed) return {};
  // Keeps the decimal point in a new file: 1.0 is written as "1.0", not as "1".
  const char* format = std::is_same_v<T, f32> ? "{:.1f}" : terms_.format;
  const char* note = Effect() == TakesEffect::Never ? "# Without effect in this version:\n" : "";
  return Commented(terms_.comment) + note + assignment + TomlText(terms_.fallback, format) + '\n';
}

// Shows what is stored, not an override from the environment. Keys outside [video] and [paths] get
// their section in front, so volume in [audio] appears as audio_volume. A single text is logged
// without quotes.
template <typename T>
std::string Setting<T>::LogText() const {
  const std::optional<T> value = Stored();
  if (!value || !terms_.logged) return {};
  const bool isUnambiguous = section == "video" || section == "paths";
  const std::string name = isUnambiguous ? "" : std::string(section) + '_';
  if constexpr (std::is_same_v<T, std::string>) {
    return ' ' + name + std::string(key) + '=' + *value;
  } else {
    return ' ' + name + std::string(key) + '=' + TomlText(*value, terms_.format);
  }
}

// A file that merely spells out the fallback doesn't count.
template <typename T>
bool Setting<T>::IsSetInVain() const {
  return Effect() == TakesEffect::Never && Configured() != terms_.fallback;
}

// The member bodies exist only here, so a new value type needs a line here and in the header,
// besides Convert and TomlText overloads that take it.
template class Setting<bool>;
template class Setting<s32>;
template class Setting<u32>;
template class Setting<f32>;
template class Setting<std::string>;
template class Setting<std::vector<std::string>>;
