/*
 * Remembers which controller owns which port and seats the connected controllers accordingly. The
 * preferences live in one array that is read from the file on first use; changes are made there
 * and the whole file is then written anew. To seat controllers, ports with a preference are
 * cleared, each controller is scored against the owner of each owned port, and the ports are given
 * out from the strongest claim down. What an owner's record lacks may be filled in along the way
 * and saved. Failures to read or write are at most logged, and the choices in memory still hold.
 */
#include "ochre/input/port_preferences.h"

#include <SDL3/SDL_guid.h>

#include <algorithm>
#include <filesystem>
#include <tuple>
#include <utility>
#include <vector>

#include "ochre/input/byte_fields.h"
#include "ochre/input/game_controller.h"
#include "platform/atomic_file.h"

namespace ochre::input {
namespace {

constexpr std::string_view kPortPreferencesMagic = "CPRT";
constexpr u32 kPortPreferencesVersion = 3;
// Applies to both directions: the writer cuts longer texts, because the reader rejects the whole
// file over one that is longer.
constexpr u32 kLongestText = 256;

PortPreferences g_portPreferences;
bool g_portPreferencesLoaded = false;

std::string port_preferences_path() { return configuration_path("controller_ports.dat"); }

// Some connections write a serial number with separators, or in capitals.
std::string NormaliseSerial(std::string_view serial) {
  std::string text;
  for (const char c : serial) {
    if (c == '-' || c == ':') continue;
    // Done by hand for ASCII only, so the locale plays no part: "12-AB:cd" becomes "12abcd".
    text += c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
  }
  return text;
}

bool serial_matches(std::string_view a, std::string_view b) {
  // Two missing serial numbers are no match, or any two controllers without one would seem the
  // same.
  return !a.empty() && !b.empty() && NormaliseSerial(a) == NormaliseSerial(b);
}

bool read_string(FieldReader& reader, std::string& text) {
  u32 size = 0;
  reader.Read(size);
  // Checked before the text is taken, so that a damaged length cannot ask for a huge one.
  if (size > kLongestText) return false;
  text = reader.Take(size);
  return reader.Complete();
}

void append_string(std::string& bytes, std::string_view text) {
  text = text.substr(0, kLongestText);
  AppendField(bytes, static_cast<u32>(text.size()));
  bytes += text;
}

void ensure_port_preferences_loaded() {
  // Marked as loaded before the attempt. After a failure the ports stay without preferences, and
  // the file is not tried again until forget_port_preferences.
  if (std::exchange(g_portPreferencesLoaded, true)) return;
  const std::string path = port_preferences_path();
  std::string bytes;
  // A file that cannot be read is passed over silently, since none exists before the first save.
  if (path.empty() || platform::ReadWholeFile(path, bytes)) return;
  if (const auto ports = parse_port_preferences(bytes)) {
    g_portPreferences = *ports;
  } else {
    Log.report(OCHRE_LOG_WARNING, "Ignoring invalid controller port preference file '{}'", path);
  }
}

void save_port_preferences() {
  const std::filesystem::path path = port_preferences_path();
  if (path.empty()) return;
  std::error_code error;
  std::filesystem::create_directories(path.parent_path(), error);
  // The error is tested and not the function's result, which is also false when the directory
  // already exists.
  if (error) {
    Log.report(OCHRE_LOG_WARNING, "Failed to create controller port preference directory '{}': {}",
               path.parent_path().string(), error.message());
    return;
  }
  error = platform::ReplaceFile(path, format_port_preferences(g_portPreferences));
  if (error) {
    Log.report(OCHRE_LOG_WARNING, "Failed to write controller port preference file '{}': {}",
               path.string(), error.message());
  }
}

std::string GuidText(SDL_GUID guid) {
  // 32 digits and the terminating zero.
  char text[33];
  SDL_GUIDToString(guid, text, sizeof(text));
  return text;
}

ControllerIdentity controller_identity(const GameController& controller) {
  const char* serial = SDL_GetGamepadSerial(controller.gamepad);
  return {GuidText(SDL_GetGamepadGUIDForID(SDL_GetGamepadID(controller.gamepad))),
          NormaliseSerial(serial != nullptr ? serial : ""), controller.path,
          controller.connectSlot};
}

bool SameModel(const std::string& guidA, const std::string& guidB) {
  u16 vendorA = 0, productA = 0, vendorB = 0, productB = 0;
  SDL_GetJoystickGUIDInfo(SDL_StringToGUID(guidA.c_str()), &vendorA, &productA, nullptr, nullptr);
  SDL_GetJoystickGUIDInfo(SDL_StringToGUID(guidB.c_str()), &vendorB, &productB, nullptr, nullptr);
  // A vendor or product of 0 means that the GUID does not tell, so it never counts as agreement.
  return vendorA != 0 && productA != 0 && vendorA == vendorB && productA == productB;
}

// One controller's claim to one port; a controller may have several, and so may a port.
struct Candidate {
  s32 score;
  u32 port;
  u32 instance;
  bool onlyModel;  // nothing but the model agrees
};

std::vector<Candidate> RankCandidates() {
  std::vector<Candidate> candidates;
  for (const auto& [id, controller] : g_GameControllers) {
    const ControllerIdentity identity = controller_identity(controller);
    for (u32 port = 0; port < kPadPorts; ++port) {
      const PortPreference& preference = g_portPreferences[port];
      if (preference.state != PortPreference::kOwned) continue;
      const s32 score = claim_strength(preference.owner, identity);
      // A score of 2 with a known serial number means that the number agreed, since claim_strength
      // gives 0 otherwise. Only without one does 2 stand for the bare model.
      const bool onlyModel = score == 2 && preference.owner.serial.empty();
      if (score > 0) candidates.push_back({score, port, id, onlyModel});
    }
  }
  std::sort(candidates.begin(), candidates.end(), [](const Candidate& a, const Candidate& b) {
    // The negated score puts the strongest first. Ties go to the lower port, then to the lower
    // instance, so the outcome does not depend on the order of the map.
    return std::tuple(-a.score, a.port, a.instance) < std::tuple(-b.score, b.port, b.instance);
  });
  return candidates;
}

// An old file says less about a controller than is known now.
bool Learn(ControllerIdentity& owner, const GameController& controller) {
  // Only gaps are filled; a known path or slot is never replaced.
  bool learnt = false;
  if (owner.path.empty() && !controller.path.empty()) {
    owner.path = controller.path;
    learnt = true;
  }
  if (owner.connectSlot < 0 && controller.connectSlot >= 0) {
    owner.connectSlot = controller.connectSlot;
    learnt = true;
  }
  return learnt;
}

void ReleasePreferredPorts() {
  for (auto& [id, controller] : g_GameControllers) {
    const s32 port = player_index(controller);
    if (port >= 0 && has_port_preference(static_cast<u32>(port))) set_player_index(controller, -1);
  }
}

}  // namespace

std::optional<PortPreferences> parse_port_preferences(std::string_view bytes) {
  FieldReader reader(bytes);
  const bool known = reader.Take(4) == kPortPreferencesMagic;
  u32 version = 0;
  reader.Read(version);
  if (!known || (version != 2 && version != kPortPreferencesVersion)) return std::nullopt;
  PortPreferences ports;
  for (PortPreference& port : ports) {
    // Starts out as an invalid state, so a value that was never filled in is rejected below.
    u8 state = 0xFF;
    reader.Read(state);
    if (state > PortPreference::kOwned || !read_string(reader, port.owner.guid) ||
        !read_string(reader, port.owner.serial)) {
      return std::nullopt;
    }
    port.state = static_cast<PortPreference::State>(state);
    // Records of version 2 end here. Path and slot keep their empty defaults until Learn fills
    // them.
    if (version == 2) continue;
    if (!read_string(reader, port.owner.path)) return std::nullopt;
    if (!reader.Read(port.owner.connectSlot).Complete()) return std::nullopt;
  }
  return ports;
}

std::string format_port_preferences(const PortPreferences& preferences) {
  std::string bytes(kPortPreferencesMagic);
  // The current version is always written, so an old file is converted by the next save. The order
  // of the fields must match parse_port_preferences.
  AppendField(bytes, kPortPreferencesVersion);
  for (const PortPreference& port : preferences) {
    AppendField(bytes, u8{port.state});
    append_string(bytes, port.owner.guid);
    append_string(bytes, port.owner.serial);
    append_string(bytes, port.owner.path);
    AppendField(bytes, port.owner.connectSlot);
  }
  return bytes;
}

s32 claim_strength(const ControllerIdentity& owner, const ControllerIdentity& controller) {
  if (owner.guid.empty()) return 0;
  const bool sameSerial = serial_matches(owner.serial, controller.serial);
  // The same device by cable and by radio differs in its GUID.
  if (owner.guid != controller.guid) return sameSerial && SameModel(owner.guid, controller.guid);
  // An owner with a serial number accepts no other, and no controller that fails to report one.
  if (!owner.serial.empty() && !sameSerial) return 0;
  const bool samePath = !owner.path.empty() && owner.path == controller.path;
  const bool sameSlot = owner.connectSlot >= 0 && owner.connectSlot == controller.connectSlot;
  // The path outweighs the slot: the same path alone gives 4, the same slot alone 3, both 5,
  // neither 2.
  return 2 + 2 * samePath + sameSlot;
}

bool has_port_preference(u32 port) {
  ensure_port_preferences_loaded();
  // A port left empty on purpose counts as a preference too.
  return port < kPadPorts && g_portPreferences[port].state != PortPreference::kNone;
}

void apply_port_preferences() {
  ensure_port_preferences_loaded();
  if (std::none_of(
          g_portPreferences.begin(), g_portPreferences.end(),
          [](const PortPreference& port) { return port.state != PortPreference::kNone; })) {
    return;
  }
  // Must come before the loop: afterwards, a controller that still has a port and was not seated
  // here sits on one without a preference, which is what staysWhereItIs relies on.
  ReleasePreferredPorts();
  bool portGiven[kPadPorts] = {};
  std::vector<u32> seated;
  bool learnt = false;
  for (const Candidate& candidate : RankCandidates()) {
    const bool isSeated =
        std::find(seated.begin(), seated.end(), candidate.instance) != seated.end();
    GameController& controller = g_GameControllers.at(candidate.instance);
    // Another player's pad of the same model stays where it is.
    const bool staysWhereItIs = candidate.onlyModel && player_index(controller) >= 0;
    // The exchange stands last so that a port is marked as given only if this candidate really
    // takes it. Placed earlier, a candidate that is passed over would block the port for the next
    // one.
    if (isSeated || staysWhereItIs || std::exchange(portGiven[candidate.port], true)) continue;
    seated.push_back(candidate.instance);
    set_player_index(controller, static_cast<s32>(candidate.port));
    // A score of 1 comes from a different GUID, such as the other kind of connection, so its path
    // and slot are not written into this record.
    if (candidate.score >= 2) {
      learnt |= Learn(g_portPreferences[candidate.port].owner, controller);
    }
  }
  if (learnt) save_port_preferences();
}

void persist_controller_for_player(u32 port, const GameController* controller) {
  if (port >= kPadPorts) return;
  ensure_port_preferences_loaded();
  PortPreference& preference = g_portPreferences[port];
  // The old owner is dropped completely, so no path or slot of it can linger in the new record.
  preference = {PortPreference::kLeftEmpty, {}};
  if (controller != nullptr)
    preference = {PortPreference::kOwned, controller_identity(*controller)};
  save_port_preferences();
}

// Only the memory is cleared; the file stays as it is.
void forget_port_preferences() {
  g_portPreferences = {};
  g_portPreferencesLoaded = false;
}

}  // namespace ochre::input
