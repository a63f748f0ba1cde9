// One setting of Config.toml: its name there, what it may hold, and its value.
//
// Settings are members of RuntimeUserConfig, and the line that declares one is all there is to it:
// reading the file, writing a new one, the log and the setters all work from that line.
//
// Threads: any thread reads; only the main thread sets.
#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "config/game_services.h"
#include "platform/types.h"

class AnySetting;

// [name] in the file. Its settings enter themselves into the list, in the order of declaration.
struct SettingSection {
  std::vector<AnySetting*>& all;
  std::string_view name;
};

// When the system follows a changed value.
enum class TakesEffect { AtOnce, AtNextStart, Never };

template <typename T>
struct SettingTerms {
  std::string_view key;
  T fallback;                            // while the file says nothing acceptable
  std::vector<T> choices;                // the values it may have; none: all within the range
  std::optional<std::pair<T, T>> range;  // both ends included
  bool clamps = false;                   // Set() moves a number into the range
  TakesEffect effect = TakesEffect::AtNextStart;
  std::optional<GameService> service;  // no effect in a game that doesn't use this
  const char* variable = nullptr;      // of the environment: exactly "0" or "1" overrides the file
  const char* format = "{}";           // how Set() writes a number
  bool logged = false;                 // in the log's line of loaded settings
  bool listed = false;                 // a new Config.toml holds the fallback,
  const char* example = nullptr;       // or suggests this in a comment,
  const char* comment = "";            // below this explanation
};

// What reading and writing the whole file need of each setting.
class AnySetting {
 public:
  // A value as TOML knows it.
  using Data = std::variant<bool, s64, f64, std::string, std::vector<std::string>>;

  AnySetting(const SettingSection& section, std::string_view key)
      : section(section.name), key(key) {
    section.all.push_back(this);
  }
  AnySetting(const AnySetting&) = delete;
  AnySetting& operator=(const AnySetting&) = delete;

  const std::string_view section;
  const std::string_view key;

  // "[section] key in <the file>", for texts that ask the player to set it.
  std::string Place() const;

  // Takes what the file says. False: it isn't accepted, and the setting is unset.
  virtual bool Read(const Data& data) = 0;
  // Its lines in a new Config.toml; empty: it isn't in there.
  virtual std::string NewFileText() const = 0;
  // " name=value" when the file sets it and it belongs into the log.
  virtual std::string LogText() const = 0;
  // The player changed it, and nothing in this version follows it.
  virtual bool IsSetInVain() const = 0;

 protected:
  ~AnySetting() = default;
};

template <typename T>
class Setting final : public AnySetting {
 public:
  Setting(const SettingSection& section, SettingTerms<T> terms);

  const SettingTerms<T>& Terms() const { return terms_; }
  // Whoever follows a setting does it at once.
  TakesEffect Effect() const {
    if (terms_.service && !GameServices::IsUsed(*terms_.service)) return TakesEffect::Never;
    return apply_ && terms_.effect != TakesEffect::Never ? TakesEffect::AtOnce : terms_.effect;
  }

  // What counts: the environment's value, else the file's, else the fallback.
  T Value() const;
  // The same without the environment.
  T Configured() const;
  // Empty when the file says nothing acceptable.
  std::optional<T> Stored() const;

  // ---- Main thread

  // Takes the value, tells the follower, and has it written to Config.toml. False when it isn't
  // accepted; nothing changes then.
  bool Set(T value);
  // The same without writing: the player is still choosing.
  bool Preview(T value);
  // Calls `apply` with the value: now, and after each Set(). A setting has one follower.
  void Follow(std::function<void(const T&)> apply);

  bool Read(const Data& data) override;
  std::string NewFileText() const override;
  std::string LogText() const override;
  bool IsSetInVain() const override;

 private:
  bool Accepts(const T& value) const;

  const SettingTerms<T> terms_;
  std::function<void(const T&)> apply_;
  mutable std::mutex mutex_;
  std::optional<T> stored_;  // under mutex_
};

extern template class Setting<bool>;
extern template class Setting<s32>;
extern template class Setting<u32>;
extern template class Setting<f32>;
extern template class Setting<std::string>;
extern template class Setting<std::vector<std::string>>;
