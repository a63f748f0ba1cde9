/*
 * Gives each gamepad its table of PAD buttons and axes, lets the host change it, and keeps it in a
 * small binary file per model. __PADLoadMapping fills a controller with defaults, lays the file's
 * record over them and repairs what makes no sense; the mapping getters trigger it on first use.
 * Setters change memory only. PADSerializeMappings turns each controller back into bytes and
 * writes them when the file is missing or they differ from storedMapping, the bytes as they stood
 * at the load or the last save.
 */
#include "ochre/input/controller_mapping.h"

#include <SDL3/SDL_joystick.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "ochre/input/byte_fields.h"
#include "ochre/input/key_bindings.h"
#include "platform/atomic_file.h"

namespace ochre::input {
namespace {

using Buttons = std::array<PADButtonMapping, kPadButtonSlots>;
using Axes = std::array<PADAxisMapping, kPadAxisSlots>;

// The directions are alike on all controllers.
constexpr Buttons MakeButtons(const std::array<PADButtonMapping, 8>& first) {
  // The caller's eight entries fill slots 0 to 7 and the directions 8 to 11, which makes the 12 of
  // kPadButtonSlots.
  Buttons buttons{};
  std::copy(first.begin(), first.end(), buttons.begin());
  buttons[8] = {SDL_GAMEPAD_BUTTON_DPAD_UP, PAD_BUTTON_UP};
  buttons[9] = {SDL_GAMEPAD_BUTTON_DPAD_DOWN, PAD_BUTTON_DOWN};
  buttons[10] = {SDL_GAMEPAD_BUTTON_DPAD_LEFT, PAD_BUTTON_LEFT};
  buttons[11] = {SDL_GAMEPAD_BUTTON_DPAD_RIGHT, PAD_BUTTON_RIGHT};
  return buttons;
}

// Without L and R: the triggers press them when they are pulled far enough.
constexpr Buttons kStandardButtons =
    MakeButtons({{{SDL_GAMEPAD_BUTTON_SOUTH, PAD_BUTTON_A},
                  {SDL_GAMEPAD_BUTTON_EAST, PAD_BUTTON_B},
                  {SDL_GAMEPAD_BUTTON_WEST, PAD_BUTTON_X},
                  {SDL_GAMEPAD_BUTTON_NORTH, PAD_BUTTON_Y},
                  {SDL_GAMEPAD_BUTTON_START, PAD_BUTTON_START},
                  {SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER, PAD_TRIGGER_Z},
                  {PAD_NATIVE_NONE, PAD_TRIGGER_L},
                  {PAD_NATIVE_NONE, PAD_TRIGGER_R}}});
// SDL names face buttons by position. Against the standard table B and X change places, and L and
// R have buttons of their own.
constexpr Buttons kGameCubeButtons =
    MakeButtons({{{SDL_GAMEPAD_BUTTON_SOUTH, PAD_BUTTON_A},
                  {SDL_GAMEPAD_BUTTON_EAST, PAD_BUTTON_X},
                  {SDL_GAMEPAD_BUTTON_WEST, PAD_BUTTON_B},
                  {SDL_GAMEPAD_BUTTON_NORTH, PAD_BUTTON_Y},
                  {SDL_GAMEPAD_BUTTON_START, PAD_BUTTON_START},
                  {SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER, PAD_TRIGGER_Z},
                  {SDL_GAMEPAD_BUTTON_MISC3, PAD_TRIGGER_L},
                  {SDL_GAMEPAD_BUTTON_MISC4, PAD_TRIGGER_R}}});
// The face is that of kGameCubeButtons, but Z, L and R arrive as other SDL buttons.
constexpr Buttons kLaterGameCubeButtons =
    MakeButtons({{{SDL_GAMEPAD_BUTTON_SOUTH, PAD_BUTTON_A},
                  {SDL_GAMEPAD_BUTTON_EAST, PAD_BUTTON_X},
                  {SDL_GAMEPAD_BUTTON_WEST, PAD_BUTTON_B},
                  {SDL_GAMEPAD_BUTTON_NORTH, PAD_BUTTON_Y},
                  {SDL_GAMEPAD_BUTTON_START, PAD_BUTTON_START},
                  {SDL_GAMEPAD_BUTTON_BACK, PAD_TRIGGER_Z},
                  {SDL_GAMEPAD_BUTTON_LEFT_SHOULDER, PAD_TRIGGER_L},
                  {SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER, PAD_TRIGGER_R}}});
// This pad has A on the right and B at the bottom, so A and B, and X and Y, are swapped against
// the standard table.
constexpr Buttons kWiiUProButtons = MakeButtons({{{SDL_GAMEPAD_BUTTON_EAST, PAD_BUTTON_A},
                                                  {SDL_GAMEPAD_BUTTON_SOUTH, PAD_BUTTON_B},
                                                  {SDL_GAMEPAD_BUTTON_NORTH, PAD_BUTTON_X},
                                                  {SDL_GAMEPAD_BUTTON_WEST, PAD_BUTTON_Y},
                                                  {SDL_GAMEPAD_BUTTON_START, PAD_BUTTON_START},
                                                  {SDL_GAMEPAD_BUTTON_BACK, PAD_TRIGGER_Z},
                                                  {PAD_NATIVE_NONE, PAD_TRIGGER_L},
                                                  {PAD_NATIVE_NONE, PAD_TRIGGER_R}}});

constexpr u32 kStandardType = 1;
constexpr u32 kGameCubeType = 11;
constexpr u32 kLaterGameCubeType = 12;

// By PADGetControllerTypeForIndex. Unknown kinds and pairs use the standard buttons.
std::array<Buttons, 13> g_defaultButtons = [] {
  std::array<Buttons, 13> tables;
  // Entries 0 and 10 are filled as well, though DefaultButtons passes them over for entry 1.
  tables.fill(kStandardButtons);
  tables[kGameCubeType] = kGameCubeButtons;
  tables[kLaterGameCubeType] = kLaterGameCubeButtons;
  return tables;
}();

// Guards the index too: a type of 13 or more has no entry in the table.
bool HasOwnButtons(u32 type) { return type != 0 && type != 10 && type < g_defaultButtons.size(); }

// SDL's y axes grow downward.
Axes g_defaultAxes = {{{SDL_GAMEPAD_AXIS_LEFTX, 1, -1, PAD_AXIS_LEFT_X_POS},
                       {SDL_GAMEPAD_AXIS_LEFTX, -1, -1, PAD_AXIS_LEFT_X_NEG},
                       {SDL_GAMEPAD_AXIS_LEFTY, -1, -1, PAD_AXIS_LEFT_Y_POS},
                       {SDL_GAMEPAD_AXIS_LEFTY, 1, -1, PAD_AXIS_LEFT_Y_NEG},
                       {SDL_GAMEPAD_AXIS_RIGHTX, 1, -1, PAD_AXIS_RIGHT_X_POS},
                       {SDL_GAMEPAD_AXIS_RIGHTX, -1, -1, PAD_AXIS_RIGHT_X_NEG},
                       {SDL_GAMEPAD_AXIS_RIGHTY, -1, -1, PAD_AXIS_RIGHT_Y_POS},
                       {SDL_GAMEPAD_AXIS_RIGHTY, 1, -1, PAD_AXIS_RIGHT_Y_NEG},
                       {SDL_GAMEPAD_AXIS_LEFT_TRIGGER, 1, -1, PAD_AXIS_TRIGGER_L},
                       {SDL_GAMEPAD_AXIS_RIGHT_TRIGGER, 1, -1, PAD_AXIS_TRIGGER_R}}};

// Either the ids or the name is enough. SDL may know no name, hence the null test.
bool IsWiiUPro(const GameController& controller) {
  if (controller.vendorId == kConsoleMaker && controller.productId == kWiiUPro) return true;
  const char* name = SDL_GetGamepadName(controller.gamepad);
  return name != nullptr && std::strstr(name, "Wii U Pro Controller") != nullptr;
}

u32 TypeOf(const GameController& controller) {
  // Asked before SDL's own type, which would otherwise choose the table for this pad.
  if (is_later_gamecube_pad(controller)) return kLaterGameCubeType;
  return static_cast<u32>(SDL_GetGamepadType(controller.gamepad));
}

// The Wii U Pro test comes first, so that pad keeps its table whatever PADSetDefaultMapping sets
// for its type. Types without their own buttons read entry 1, so a new default for type 1 reaches
// them as well.
const Buttons& DefaultButtons(const GameController& controller) {
  if (IsWiiUPro(controller)) return kWiiUProButtons;
  const u32 type = TypeOf(controller);
  return g_defaultButtons[HasOwnButtons(type) ? type : kStandardType];
}

void SetDefaultAxes(GameController& controller) {
  std::copy(g_defaultAxes.begin(), g_defaultAxes.end(), controller.axisMap);
}

// Alternate slot i stands for the same PAD button as main slot i. Run this again whenever
// buttonMap is refilled, because the order of its slots may have changed.
void ClearAlternateButtons(GameController& controller) {
  for (u32 i = 0; i < kPadButtonSlots; ++i) {
    controller.altButtonMap[i] = {PAD_NATIVE_NONE, controller.buttonMap[i].padButton};
  }
}

// ---- The file: a header, then one record; the adapter's has one for each of its ports.

constexpr std::string_view kMagic = "CTRL";
// ReadFile accepts this number only. After a change of it, older files are ignored on load, and
// PutRecord starts them afresh at the next write.
constexpr u32 k_mappingsFileVersion = 3;
// Nine bytes are in use: magic 4, version 4, per-port flag 1. The rest is zero, from the resize in
// PutRecord.
constexpr size_t kHeaderSize = 32;
// Dead zones 2 + 4 * 2 = 10, buttons 12 * 8 = 96, axes 10 * 16 = 160: 266 in all. The rumble pair
// isn't counted, as it follows only in files with a single record. Keep this in step with
// FormatRecord, or the records of the adapter's ports overlap.
constexpr size_t kRecordSize = 266;

// Port 2 of the adapter starts at 32 + 2 * 266 = 564; any other controller's record starts at 32,
// whatever its port.
size_t RecordPlace(const GameController& controller, s32 port) {
  return kHeaderSize + (controller.isGameCubeAdapter ? static_cast<size_t>(port) * kRecordSize : 0);
}

std::string FilePath(const GameController& controller) {
  return configuration_path(mapping_file_name(controller_name(controller.instanceId),
                                              controller.vendorId, controller.productId));
}

// Reads in the order in which FormatRecord writes. Once a field lies beyond the end, the reader
// stands at the end and all later fields fail too, so they keep what the controller held before.
void ReadRecord(FieldReader reader, GameController& controller, bool withRumble) {
  PADDeadZones& zones = controller.deadZones;
  reader.Read(zones.triggerEmulation).Read(zones.deadZonesEnabled);
  reader.Read(zones.stickDeadZone).Read(zones.cStickDeadZone);
  reader.Read(zones.leftTriggerThreshold).Read(zones.rightTriggerThreshold);
  for (PADButtonMapping& slot : controller.buttonMap) {
    // The two skipped bytes fill the slot up to 8.
    reader.Read(slot.nativeButton).Read(slot.padButton).Skip(2);
  }
  for (PADAxisMapping& slot : controller.axisMap) {
    reader.Read(slot.nativeAxis).Read(slot.sign).Read(slot.nativeButton).Read(slot.padAxis).Skip(2);
  }
  if (withRumble) reader.Read(controller.rumbleLow).Read(controller.rumbleHigh);
  if (!reader.Complete()) {
    Log.report(OCHRE_LOG_WARNING, "{} ends early; what it lacks keeps its default",
               FilePath(controller));
  }
}

// The width of each field in the file is that of its type here, so a changed type changes the
// format. The result also serves as the measure of whether anything has changed, which is why it
// must depend on nothing but the mapping.
std::string FormatRecord(const GameController& controller) {
  constexpr u16 kUnused = 0;
  const PADDeadZones& zones = controller.deadZones;
  std::string bytes;
  AppendField(bytes, zones.triggerEmulation);
  AppendField(bytes, zones.deadZonesEnabled);
  for (const u16 value : {zones.stickDeadZone, zones.cStickDeadZone, zones.leftTriggerThreshold,
                          zones.rightTriggerThreshold}) {
    AppendField(bytes, value);
  }
  for (const PADButtonMapping& slot : controller.buttonMap) {
    AppendField(bytes, slot.nativeButton);
    AppendField(bytes, slot.padButton);
    AppendField(bytes, kUnused);
  }
  for (const PADAxisMapping& slot : controller.axisMap) {
    for (const s32 value : {slot.nativeAxis, slot.sign, slot.nativeButton})
      AppendField(bytes, value);
    AppendField(bytes, slot.padAxis);
    AppendField(bytes, kUnused);
  }
  // The adapter's records must all be kRecordSize long, so they have no room for rumble.
  if (!controller.isGameCubeAdapter) {
    AppendField(bytes, controller.rumbleLow);
    AppendField(bytes, controller.rumbleHigh);
  }
  return bytes;
}

// Axis units end at 32767, so a larger value could never be reached.
bool HasValidDeadZones(const PADDeadZones& zones) {
  return std::max({zones.stickDeadZone, zones.cStickDeadZone, zones.leftTriggerThreshold,
                   zones.rightTriggerThreshold}) < 0x8000;
}

// Slot i must hold PadAxis i. A native axis of -1 means that a button is read instead, and then
// the sign doesn't matter.
bool HasValidAxes(const GameController& controller) {
  for (u32 i = 0; i < kPadAxisSlots; ++i) {
    const PADAxisMapping& slot = controller.axisMap[i];
    const bool isAxis = slot.nativeAxis >= 0 && slot.nativeAxis < SDL_GAMEPAD_AXIS_COUNT &&
                        (slot.sign == 1 || slot.sign == -1);
    if (slot.padAxis != i || (slot.nativeAxis != -1 && !isAxis)) return false;
  }
  return true;
}

bool HasValidButtons(const GameController& controller) {
  return std::all_of(std::begin(controller.buttonMap), std::end(controller.buttonMap),
                     [](const PADButtonMapping& slot) { return slot.padButton != 0; });
}

// Each part stands for itself: a damaged one takes its defaults, the others stay.
void RepairMapping(GameController& controller, s32 port) {
  if (!HasValidDeadZones(controller.deadZones)) {
    Log.report(OCHRE_LOG_WARNING,
               "__PADLoadMapping port={}: invalid deadzone data in file, resetting to defaults",
               port);
    controller.deadZones = default_dead_zones(controller);
  }
  if (!HasValidAxes(controller)) {
    Log.report(OCHRE_LOG_WARNING,
               "__PADLoadMapping port={}: corrupt axis data in file, resetting axes to defaults",
               port);
    SetDefaultAxes(controller);
  }
  if (!HasValidButtons(controller)) {
    Log.report(OCHRE_LOG_WARNING,
               "__PADLoadMapping port={}: corrupt button data in file, resetting buttons to "
               "defaults",
               port);
    // This clears the alternate buttons too.
    __PADSetDefaultMapping(controller);
  }
}

// On an early return the controller keeps the defaults that __PADLoadMapping has just set.
void ReadFile(std::string_view bytes, GameController& controller, s32 port) {
  FieldReader header(bytes);
  if (header.Take(kMagic.size()) != kMagic) {
    Log.report(OCHRE_LOG_WARNING, "Invalid controller mapping magic!");
    return;
  }
  u32 version = 0;
  u8 perPort = 0;
  header.Read(version).Read(perPort);
  if (version != k_mappingsFileVersion) {
    Log.report(OCHRE_LOG_WARNING, "Invalid controller mapping version! (Expected {0}, found {1})",
               k_mappingsFileVersion, version);
    return;
  }
  // The flag in the file decides here, not the kind of controller, since it tells how the file was
  // laid out.
  const size_t place = kHeaderSize + (perPort == 1 ? static_cast<size_t>(port) * kRecordSize : 0);
  // The record of a port that was never saved may lie behind the end.
  if (perPort == 1 && place >= bytes.size()) return;
  ReadRecord(FieldReader(bytes, place), controller, perPort == 0);
  RepairMapping(controller, port);
}

// Whether the file's other records, those of the adapter's other ports, can stay.
bool IsSameLayout(std::string_view bytes, const GameController& controller) {
  FieldReader header(bytes);
  const bool known = header.Take(kMagic.size()) == kMagic;
  u32 version = 0;
  u8 perPort = 0;
  header.Read(version).Read(perPort);
  return known && version == k_mappingsFileVersion && perPort == controller.isGameCubeAdapter;
}

// The file with a controller's record in it.
std::string PutRecord(const std::string& old, const GameController& controller, s32 port,
                      const std::string& record) {
  std::string bytes = old;
  // A file of another layout is dropped whole, as its records would lie in the wrong places.
  if (!IsSameLayout(old, controller)) {
    bytes = kMagic;
    AppendField(bytes, k_mappingsFileVersion);
    AppendField(bytes, u8{controller.isGameCubeAdapter});
  }
  const size_t place = RecordPlace(controller, port);
  // Only ever grows the file, so records behind this one stay. A first save for port 2 gives 564 +
  // 266 = 830 bytes, with zeros where ports 0 and 1 belong.
  bytes.resize(std::max(bytes.size(), place + record.size()));
  return bytes.replace(place, record.size(), record);
}

// Pads of one model share a file. One that the player left alone must not undo what he has changed
// for the other.
void SaveMapping(GameController& controller) {
  const std::string path = FilePath(controller);
  const s32 port = player_index(controller);
  // Without a port its mapping was never loaded, and must not replace the stored one.
  if (path.empty() || !controller.mappingLoaded || port < 0) return;
  // The file has places for four ports only.
  if (controller.isGameCubeAdapter && port >= static_cast<s32>(kPadPorts)) return;
  const std::string record = FormatRecord(controller);
  std::string bytes;
  std::error_code error = platform::ReadWholeFile(path, bytes);
  // Unchanged since the load or the last save: another pad of the model may have written the file
  // meanwhile, and its record stays. A missing file is written even so.
  if (!error && record == controller.storedMapping) return;
  // After any other read error nothing is written, because the records of the other ports would be
  // lost.
  if (!error || error == std::errc::no_such_file_or_directory) {
    error = platform::ReplaceFile(path, PutRecord(bytes, controller, port, record));
  }
  if (error) {
    Log.report(OCHRE_LOG_WARNING, "Failed to write controller mapping file '{}': {}", path,
               error.message());
  } else {
    // Only after a successful write, so that a failed one is tried again at the next save.
    controller.storedMapping = record;
  }
}

// Finds the slot by the member that key points to. A value whose PAD button or axis has no slot is
// dropped, so the table keeps its size and order.
template <class Slot, size_t Count, class Key>
void ReplaceSlot(Slot (&slots)[Count], const Slot& value, Key key) {
  const auto slot = std::find_if(std::begin(slots), std::end(slots),
                                 [&](const Slot& each) { return each.*key == value.*key; });
  if (slot != std::end(slots)) *slot = value;
}

// Loads on first use, so that callers see the stored mapping and not an unfilled table.
GameController* WithMapping(s32 port) {
  GameController* controller = get_controller_for_player(static_cast<u32>(port));
  if (controller != nullptr && !controller->mappingLoaded) __PADLoadMapping(*controller);
  return controller;
}

}  // namespace

PADDeadZones default_dead_zones(const GameController& controller) {
  // The console's own pad has buttons behind its triggers, but not every SDL reports them.
  const bool hasClicks = controller.isGameCubeAdapter &&
                         SDL_GamepadHasButton(controller.gamepad, SDL_GAMEPAD_BUTTON_MISC3);
  // Where L and R have buttons of their own, a pulled trigger must not press them as well.
  const bool emulates = !hasClicks && !is_later_gamecube_pad(controller);
  // Of 32767 units, 8000 is about 24 percent and 31150 about 95.
  return {emulates, true, 8000, 8000, 31150, 31150};
}

// Name "A/B" with ids 0x12 and 0xAB gives "A_B_0012_00AB.controller".
std::string mapping_file_name(std::string_view controllerName, u16 vendor, u16 product) {
  std::string name(controllerName);
  for (char& c : name) {
    // The cast matters where char is signed: bytes of UTF-8 letters would be negative there and
    // count as control characters.
    if (c == '/' || c == '\\' || static_cast<u8>(c) < 0x20 || c == 0x7F) c = '_';
  }
  return fmt::format("{}_{:04X}_{:04X}.controller", name, vendor, product);
}

}  // namespace ochre::input

using namespace ochre::input;

void __PADSetDefaultMapping(GameController& controller) {
  const Buttons& buttons = DefaultButtons(controller);
  std::copy(buttons.begin(), buttons.end(), controller.buttonMap);
  ClearAlternateButtons(controller);
}

void __PADLoadMapping(GameController& controller) {
  const s32 port = SDL_GetGamepadPlayerIndex(controller.gamepad);
  // Without a player index mappingLoaded stays false, so a later call tries again and SaveMapping
  // leaves the file alone.
  if (port == -1) return;
  // Defaults come first because a short or rejected file leaves fields untouched.
  __PADSetDefaultMapping(controller);
  SetDefaultAxes(controller);
  // Holds without a usable file too; the defaults are then the mapping.
  controller.mappingLoaded = true;
  const std::string path = FilePath(controller);
  std::string bytes;
  if (!path.empty() && !platform::ReadWholeFile(path, bytes)) {
    ReadFile(bytes, controller, port);
    // The file may have brought the buttons in another order.
    ClearAlternateButtons(controller);
  }
  // Taken after repairs, so a repaired mapping alone causes no write.
  controller.storedMapping = FormatRecord(controller);
}

// The pointer leads into the controller itself: edits through it take effect without a setter, and
// the next PADSerializeMappings finds them by comparing bytes.
PADButtonMapping* PADGetButtonMappings(s32 port, u32* count) {
  GameController* controller = WithMapping(port);
  *count = controller != nullptr ? kPadButtonSlots : 0;
  return controller != nullptr ? controller->buttonMap : nullptr;
}

PADButtonMapping* PADGetAltButtonMappings(s32 port, u32* count) {
  GameController* controller = WithMapping(port);
  *count = controller != nullptr ? kPadButtonSlots : 0;
  return controller != nullptr ? controller->altButtonMap : nullptr;
}

PADAxisMapping* PADGetAxisMappings(s32 port, u32* count) {
  GameController* controller = WithMapping(port);
  *count = controller != nullptr ? kPadAxisSlots : 0;
  return controller != nullptr ? controller->axisMap : nullptr;
}

void PADSetButtonMapping(s32 port, PADButtonMapping mapping) {
  if (GameController* controller = get_controller_for_player(static_cast<u32>(port))) {
    ReplaceSlot(controller->buttonMap, mapping, &PADButtonMapping::padButton);
  }
}

void PADSetAltButtonMapping(s32 port, PADButtonMapping mapping) {
  if (GameController* controller = get_controller_for_player(static_cast<u32>(port))) {
    ReplaceSlot(controller->altButtonMap, mapping, &PADButtonMapping::padButton);
  }
}

// Reads 12 entries, matched by padButton and not by position; of two for the same button the later
// one wins.
void PADSetAllButtonMappings(u32 port, const PADButtonMapping* mappings) {
  for (u32 i = 0; i < kPadButtonSlots; ++i) {
    PADSetButtonMapping(static_cast<s32>(port), mappings[i]);
  }
}

void PADSetAxisMapping(s32 port, const PADAxisMapping* mapping) {
  if (GameController* controller = get_controller_for_player(static_cast<u32>(port))) {
    ReplaceSlot(controller->axisMap, *mapping, &PADAxisMapping::padAxis);
  }
}

void PADSetAllAxisMappings(u32 port, const PADAxisMapping* mappings) {
  for (u32 i = 0; i < kPadAxisSlots; ++i) PADSetAxisMapping(static_cast<s32>(port), &mappings[i]);
}

PADDeadZones* PADGetDeadZones(s32 port) {
  GameController* controller = get_controller_for_player(static_cast<u32>(port));
  return controller != nullptr ? &controller->deadZones : nullptr;
}

// Dead zones and rumble stay as they are, and the file is untouched until PADSerializeMappings.
void PADRestoreDefaultMapping(s32 port) {
  if (GameController* controller = get_controller_for_player(static_cast<u32>(port))) {
    __PADSetDefaultMapping(*controller);
    SetDefaultAxes(*controller);
  }
}

void PADSerializeMappings() {
  for (auto& [id, controller] : g_GameControllers) {
    // SaveMapping passes over controllers that were never loaded.
    if (!controller.mappingLoaded) __PADLoadMapping(controller);
    SaveMapping(controller);
  }
  save_keyboard_bindings();
}

void PADSetDefaultMapping(const PADDefaultMapping* mapping, u32 type) {
  if (key_bindings_ready()) Log.fatal("PADSetDefaultMapping called after PADInit()!");
  if (HasOwnButtons(type)) {
    std::copy(std::begin(mapping->buttons), std::end(mapping->buttons),
              g_defaultButtons[type].begin());
  }
  // All types share one axis table, so the latest call decides for every controller. Entry i must
  // be for PadAxis i, or a mapping saved from it fails HasValidAxes at the next load.
  std::copy(std::begin(mapping->axes), std::end(mapping->axes), g_defaultAxes.begin());
}
