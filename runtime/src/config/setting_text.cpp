// Changing one key in the text of Config.toml.
//
// Writing the parsed document out again would lose what the parser doesn't keep: blank lines,
// alignment, and every comment that no value follows, such as the paths that a new file only
// suggests. So the parser tells where the value stands, and only that place changes.
#include <algorithm>
#include <toml.hpp>

#include "config/config_file.h"

namespace {

using Value = toml::ordered_value;

Value Parse(std::string text) {
  return toml::parse_str<toml::ordered_type_config>(std::move(text));
}

std::vector<std::string> SplitSection(std::string_view section) {
  std::vector<std::string> parts;
  for (size_t end = 0; end != std::string_view::npos;) {
    end = section.find('.');
    parts.emplace_back(section.substr(0, end));
    if (end != std::string_view::npos) section.remove_prefix(end + 1);
  }
  return parts;
}

std::string KeyText(std::string_view key) {
  const bool bare = !key.empty() && std::all_of(key.begin(), key.end(), [](unsigned char c) {
    return c < 0x80 && (std::isalnum(c) != 0 || c == '_' || c == '-');
  });
  return bare ? std::string(key) : RuntimeConfigFile::FormatString(key);
}

bool HasOwnHeader(const Value& table) {
  return table.as_table_fmt().fmt == toml::table_format::multiline;
}

// Parser places count from 1, in bytes.
size_t OffsetOf(const std::string& text, size_t line, size_t column) {
  size_t start = 0;
  while (--line != 0) start = text.find('\n', start) + 1;
  return start + column - 1;
}

// After the line that holds the table's header or its last own key.
size_t EndOfTable(const std::string& text, const Value& table) {
  size_t line = table.location().last_line_number();
  for (const auto& [key, value] : table.as_table()) {
    if (value.is_table() || value.is_array_of_tables()) continue;
    line = std::max(line, value.location().last_line_number());
  }
  const size_t end = text.find('\n', OffsetOf(text, line, 1));
  return end == std::string::npos ? text.size() : end + 1;
}

struct Edit {
  size_t first;
  size_t last;
  std::string replacement;
};

// `table` is null when the document has none of this name.
Edit PlanEdit(const std::string& text, const Value* table, std::string_view section,
              std::string_view key, std::string_view value) {
  if (table && table->contains(std::string(key))) {
    const auto place = table->at(std::string(key)).location();
    return {OffsetOf(text, place.first_line_number(), place.first_column_number()),
            OffsetOf(text, place.last_line_number(), place.last_column_number()),
            std::string(value)};
  }
  std::string line = KeyText(key) + " = " + std::string(value) + "\n";
  const bool inTable = table && HasOwnHeader(*table);
  const size_t at = inTable ? EndOfTable(text, *table) : text.size();
  if (!inTable) {
    std::string header;
    for (const std::string& part : SplitSection(section)) {
      header += (header.empty() ? "" : ".") + KeyText(part);
    }
    line = (text.empty() ? "[" : "\n[") + header + "]\n" + line;
  }
  if (at != 0 && text[at - 1] != '\n') line = "\n" + line;
  return {at, at, line};
}

bool SameData(Value a, Value b) {
  if (a.type() != b.type()) return false;
  if (a.is_table()) {
    return a.size() == b.size() &&
           std::all_of(a.as_table().begin(), a.as_table().end(), [&b](const auto& entry) {
             return b.contains(entry.first) && SameData(entry.second, b.at(entry.first));
           });
  }
  if (a.is_array()) {
    return std::equal(a.as_array().begin(), a.as_array().end(), b.as_array().begin(),
                      b.as_array().end(), SameData);
  }
  a.comments().clear();
  b.comments().clear();
  return toml::format(a) == toml::format(b);
}

bool HoldsExactly(const std::string& text, const Value& document) {
  try {
    return SameData(Parse(text), document);
  } catch (const std::exception&) {
    return false;
  }
}

}  // namespace

std::string RuntimeConfigFile::FormatString(std::string_view text) {
  toml::value value{std::string(text)};
  value.as_string_fmt().fmt = toml::string_format::basic;
  return toml::format(value);
}

std::string RuntimeConfigFile::FormatStrings(const std::vector<std::string>& texts) {
  std::string list;
  for (const std::string& text : texts) list += (list.empty() ? "" : ", ") + FormatString(text);
  return '[' + list + ']';
}

std::optional<std::string> RuntimeConfigFile::UpdateSettingText(const std::string& text,
                                                                std::string_view section,
                                                                std::string_view key,
                                                                std::string_view value) try {
  Value document = Parse(text);
  const Value assignment = Parse("v = " + std::string(value));
  if (assignment.size() != 1) return std::nullopt;  // more than a value
  Value newValue = assignment.at("v");

  const Value original = document;
  const Value* found = &original;
  Value* table = &document;
  for (const std::string& part : SplitSection(section)) {
    found = found && found->contains(part) ? &found->at(part) : nullptr;
    if (!table->contains(part)) (*table)[part] = Value(Value::table_type{});
    table = &table->at(part);
    if (!table->is_table()) return std::nullopt;
  }
  Value& changed = (*table)[std::string(key)];
  newValue.comments() = changed.comments();
  changed = newValue;

  const Edit edit = PlanEdit(text, found, section, key, value);
  std::string edited = text;
  edited.replace(edit.first, edit.last - edit.first, edit.replacement);
  if (HoldsExactly(edited, document)) return edited;

  // A place that no line can be added to, such as an inline table: write all of it anew.
  if (table->as_table_fmt().fmt == toml::table_format::implicit) {
    table->as_table_fmt().fmt = toml::table_format::multiline;
  }
  return toml::format(document);
} catch (const std::exception&) {
  return std::nullopt;
}
