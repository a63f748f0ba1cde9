// From the text of Config.toml to the settings.
#include <fmt/format.h>

#include <algorithm>
#include <iostream>
#include <toml.hpp>

#include "config/config_file.h"
#include "config/user_config.h"

namespace {

using Config = RuntimeUserConfig;

// Null when the table or the key is missing, or `table` is none.
const toml::value* Find(const toml::value& table, std::string_view key) {
  // A value of another type counts as a table without keys, so "video = 3" in the file makes the
  // section's settings missing instead of ending the whole reading with an exception.
  if (!table.is_table()) return nullptr;
  const auto found = table.as_table().find(std::string(key));
  // The result points into the document and is valid only as long as that lives.
  return found == table.as_table().end() ? nullptr : &found->second;
}

// The section is looked up as one key of the document: a dotted name is not followed into a
// sub-table.
const toml::value* Find(const toml::value& document, std::string_view section,
                        std::string_view key) {
  const toml::value* table = Find(document, section);
  return table ? Find(*table, key) : nullptr;
}

// Empty for a type that no setting has. One wrong element spoils a list: half of a patch set is
// worse than none.
std::optional<AnySetting::Data> ToData(const toml::value& value) {
  // Integers and floating numbers stay apart here: 2 arrives as an integer, 2.0 as a floating
  // number, and the setting's Read decides which it takes. An empty array becomes an empty list,
  // not a refusal.
  if (value.is_boolean()) return value.as_boolean();
  if (value.is_integer()) return value.as_integer();
  if (value.is_floating()) return value.as_floating();
  if (value.is_string()) return value.as_string();
  if (!value.is_array()) return std::nullopt;
  std::vector<std::string> texts;
  for (const toml::value& element : value.as_array()) {
    if (!element.is_string()) return std::nullopt;
    texts.push_back(element.as_string());
  }
  return texts;
}

void ReadSettings(Config& config, const toml::value& document) {
  for (AnySetting* setting : config.all) {
    const toml::value* value = Find(document, setting->section, setting->key);
    if (!value) continue;
    const auto data = ToData(*value);
    if (!data || !setting->Read(*data)) {
      config.refused.push_back(fmt::format("{}.{}", setting->section, setting->key));
    }
  }
  // An earlier version offered 240 images a second; its files mean the highest rate there is.
  const toml::value* rate = Find(document, "video", "frame_interpolation_fps");
  // Has to follow the loop, which may have listed 240 as refused. The setting becomes 180 and the
  // entry is taken out again, so its spelling must match the one built above.
  if (rate && rate->is_integer() && rate->as_integer() == 240) {
    config.frame_interpolation_fps.Read(s64{180});
    std::erase(config.refused, "video.frame_interpolation_fps");
  }
  const toml::value* api = Find(document, "video", "graphics_api");
  // Only after the loop does an empty setting mean that the text was refused.
  if (api && api->is_string() && !config.graphics_api.Stored()) {
    std::cerr << "[runtime] Unknown video.graphics_api=\"" << api->as_string()
              << "\", using the automatic backend" << std::endl;
  }
}

// TOML tells 1 from 1.0, so a player's list like [0, 0.5, 1] mixes both types. Both are taken as
// f64; anything else gives no value.
std::optional<f64> Number(const toml::value& value) {
  if (value.is_floating()) return value.as_floating();
  if (value.is_integer()) return static_cast<f64>(value.as_integer());
  return std::nullopt;
}

// The three single keys are only noticed, not taken over: a value other than 0.0 sets the legacy
// flag. Offsets themselves come from the table, which has one list of three numbers for each
// remote.
void ReadAccelerometerOffsets(Config& config, const toml::value& controller) {
  for (const char* key : {"wii_accel_offset_x", "wii_accel_offset_y", "wii_accel_offset_z"}) {
    const toml::value* value = Find(controller, key);
    if (value && value->is_floating() && value->as_floating() != 0.0) {
      config.legacy_wii_accel_offset = true;
    }
  }
  const toml::value* offsets = Find(controller, "wii_accel_offsets");
  if (!offsets || !offsets->is_table()) return;
  for (const auto& [remote, value] : offsets->as_table()) {
    std::array<f64, 3> axes{};
    // The size is checked before any element is read, and the loop stops at the first that is no
    // number. So [0.1, 0.2] and [0.1, "x", 0] are both refused whole, while the other remotes keep
    // their offsets.
    bool complete = value.is_array() && value.as_array().size() == axes.size();
    for (size_t i = 0; complete && i < axes.size(); ++i) {
      const auto number = Number(value.as_array()[i]);
      complete = number.has_value();
      axes[i] = number.value_or(0);
    }
    if (complete) {
      config.wii_accel_offsets[remote] = axes;
    } else {
      config.refused.push_back("controller.wii_accel_offsets." + remote);
    }
  }
}

// These names are not known beforehand, so this goes through the file's keys and takes those that
// start with "expr_". They are stored under the full key, prefix included; other keys are left to
// ReadSettings.
void ReadControllerTables(Config& config, const toml::value& controller) {
  if (!controller.is_table()) return;
  for (const auto& [key, value] : controller.as_table()) {
    if (!key.starts_with("expr_")) continue;
    if (value.is_string()) {
      config.controller_expressions[key] = value.as_string();
    } else {
      config.refused.push_back("controller." + key);
    }
  }
  ReadAccelerometerOffsets(config, controller);
}

void ReadKeyBindings(Config& config, const toml::value& actions) {
  if (!actions.is_table()) return;
  for (const auto& [action, value] : actions.as_table()) {
    // A typing error must not take a key from the player.
    const std::optional<AnySetting::Data> data = ToData(value);
    // Null for a value of the wrong type as well as for a list with an element that is no text. An
    // empty list is valid and is stored as such, which differs from an action without an entry.
    const auto* names = data ? std::get_if<std::vector<std::string>>(&*data) : nullptr;
    if (names) {
      config.kelvane_keys[action] = *names;
    } else {
      std::cerr << "[runtime-config] [kelvane_keys] " << action << ": not a list like [\"Space\"]; "
                << "using the default\n";
    }
  }
}

// Makes one line for the player out of the parser's report. Without a place in the file there is
// only the parser's own text.
std::string DescribeError(const toml::syntax_error& error) {
  if (error.errors().empty() || error.errors().front().locations().empty()) return error.what();
  const auto& places = error.errors().front().locations();
  const toml::source_location& first = places.front().first;
  const std::string text = first.lines().empty() ? "" : first.lines().front();
  // Two places: the parser shows what came first, too.
  if (places.size() > 1 && places[1].first.first_line_number() != first.first_line_number()) {
    const size_t other = places[1].first.first_line_number();
    return fmt::format("lines {} and {} don't go together: {}",
                       std::min(other, first.first_line_number()),
                       std::max(other, first.first_line_number()), text);
  }
  return fmt::format("line {} can't be read: {}", first.first_line_number(), text);
}

}  // namespace

std::string RuntimeConfigFile::ParseConfig(std::istream& stream, const std::string& sourceName,
                                           RuntimeUserConfig& config) {
  std::string error;
  try {
    // Parsing ends before the record is touched, so a syntax error leaves the settings as they
    // were.
    const toml::value document = toml::parse(stream, sourceName);
    ReadSettings(config, document);
    if (const toml::value* controller = Find(document, "controller")) {
      ReadControllerTables(config, *controller);
    }
    if (const toml::value* actions = Find(document, "kelvane_keys")) {
      ReadKeyBindings(config, *actions);
    }
    // An empty text means success; LoadConfigFile relies on that.
    return {};
  } catch (const toml::syntax_error& syntax) {
    error = DescribeError(syntax);
  } catch (const std::exception& other) {
    error = other.what();
  }
  std::cerr << "[runtime-config] Invalid TOML; using built-in defaults: " << sourceName << ": "
            << error << std::endl;
  return error;
}
