/*
 * Holds the keys of every port in memory and carries them to and from one binary file. Access from
 * outside goes through port_keys or the save, and both make sure that the defaults and then the
 * file have been read once. Changes stay in memory until save_keyboard_bindings writes all ports.
 * The single setters change a slot's key but not its target, so the slots keep the order of the
 * default table, and loading checks for exactly that order.
 */
#include "ochre/input/key_bindings.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>

#include "ochre/input/byte_fields.h"
#include "ochre/input/game_controller.h"
#include "platform/atomic_file.h"

namespace ochre::input {
namespace {

constexpr std::string_view kMagic = "KBND";
constexpr s32 k_keyboardVersion = 3;
// The ports' records start at this offset. Magic and version stand at the front, and the rest of
// the header is written as zeros.
constexpr size_t kHeaderSize = 32;
constexpr s32 kUnbound = -1;

// The order matters: a loaded port must name the same targets slot by slot, or its keys are
// dropped. The last 0 leaves the keyboard off.
constexpr PortKeys kDefaultKeys = {{{kUnbound, PAD_BUTTON_A},
                                    {kUnbound, PAD_BUTTON_B},
                                    {kUnbound, PAD_BUTTON_X},
                                    {kUnbound, PAD_BUTTON_Y},
                                    {kUnbound, PAD_BUTTON_START},
                                    {kUnbound, PAD_TRIGGER_Z},
                                    {kUnbound, PAD_TRIGGER_L},
                                    {kUnbound, PAD_TRIGGER_R},
                                    {kUnbound, PAD_BUTTON_UP},
                                    {kUnbound, PAD_BUTTON_DOWN},
                                    {kUnbound, PAD_BUTTON_LEFT},
                                    {kUnbound, PAD_BUTTON_RIGHT}},
                                   {{kUnbound, 0},
                                    {kUnbound, 1},
                                    {kUnbound, 2},
                                    {kUnbound, 3},
                                    {kUnbound, 4},
                                    {kUnbound, 5},
                                    {kUnbound, 6},
                                    {kUnbound, 7},
                                    {kUnbound, 8},
                                    {kUnbound, 9}},
                                   0};

// All zeros until EnsureReady has run, and 0 is not kUnbound, so nobody should read it earlier.
std::array<PortKeys, kPadPorts> g_keyboardBindings;
bool g_initialized = false;

// Compares one member of each slot in order and ignores the keys. The pointer to member lets
// buttons and axes share the code. The right targets in another order do not pass.
template <class Slot, size_t Count, class Target>
bool HasTargetsOf(const Slot (&slots)[Count], const Slot (&expected)[Count], Target target) {
  return std::equal(std::begin(slots), std::end(slots), std::begin(expected),
                    [&](const Slot& a, const Slot& b) { return a.*target == b.*target; });
}

bool HasNoKey(const PortKeys& keys) {
  const auto unbound = [](const auto& slot) { return slot.key == kUnbound; };
  return std::all_of(std::begin(keys.buttons), std::end(keys.buttons), unbound) &&
         std::all_of(std::begin(keys.axes), std::end(keys.axes), unbound);
}

// Buttons and axes are judged apart. One wrong identifier resets its whole half, keys included,
// and leaves the other half as loaded. The test for a port without keys has to come last, since a
// reset may just have removed them.
void Repair(PortKeys& keys, size_t port) {
  if (!HasTargetsOf(keys.buttons, kDefaultKeys.buttons, &PADKeyButtonBinding::padButton)) {
    Log.report(OCHRE_LOG_WARNING,
               "keyboard_bindings.dat port={}: corrupt button identifiers, resetting to defaults",
               port);
    std::copy(std::begin(kDefaultKeys.buttons), std::end(kDefaultKeys.buttons), keys.buttons);
  }
  if (!HasTargetsOf(keys.axes, kDefaultKeys.axes, &PADKeyAxisBinding::padAxis)) {
    Log.report(OCHRE_LOG_WARNING,
               "keyboard_bindings.dat port={}: corrupt axis identifiers, resetting to defaults",
               port);
    std::copy(std::begin(kDefaultKeys.axes), std::end(kDefaultKeys.axes), keys.axes);
  }
  // Nobody could play on such a port.
  if (keys.active == 1 && HasNoKey(keys)) keys.active = 0;
}

void load_keyboard_bindings() {
  const std::string path = configuration_path("keyboard_bindings.dat");
  std::string bytes;
  // Without a folder or a readable file the defaults stay, and no warning is given.
  if (path.empty() || platform::ReadWholeFile(path, bytes)) return;
  FieldReader header(bytes);
  if (header.Take(kMagic.size()) != kMagic) {
    Log.report(OCHRE_LOG_WARNING, "keyboard_bindings.dat: invalid magic");
    return;
  }
  // 0 is not the accepted version, so if nothing is read into it the file is refused below.
  s32 version = 0;
  header.Read(version);
  if (version != k_keyboardVersion) {
    Log.report(OCHRE_LOG_WARNING, "keyboard_bindings.dat: version mismatch (expected {}, got {})",
               k_keyboardVersion, version);
    return;
  }
  // A second reader starts behind the whole header, whatever its unused bytes hold.
  FieldReader reader(bytes, kHeaderSize);
  for (size_t port = 0; port < kPadPorts; ++port) {
    PortKeys& keys = g_keyboardBindings[port];
    reader.Read(keys.active);
    for (PADKeyButtonBinding& slot : keys.buttons) {
      // Key, target, then two unused bytes: the same order and sizes as in save_keyboard_bindings.
      // Change both together, and the version with them.
      reader.Read(slot.key).Read(slot.padButton).Skip(2);
    }
    for (PADKeyAxisBinding& slot : keys.axes) reader.Read(slot.key).Read(slot.padAxis).Skip(2);
    Repair(keys, port);
  }
  if (!reader.Complete()) {
    Log.report(OCHRE_LOG_WARNING,
               "keyboard_bindings.dat ends early; what it lacks keeps its default");
  }
}

void EnsureReady() {
  // The flag is set before loading, so the work is done once even if the file turns out to be
  // missing or refused. Only forget_key_bindings makes it happen again.
  if (std::exchange(g_initialized, true)) return;
  // The defaults come first because loading returns early on a missing or refused file and leaves
  // the table as it is.
  g_keyboardBindings.fill(kDefaultKeys);
  load_keyboard_bindings();
}

// Finds the slot by its target and replaces only the key. A binding for PAD_BUTTON_B changes the
// second button slot, wherever the caller had it in his list. False means that no slot has this
// target.
template <class Slot, size_t Count, class Target>
bool SetKey(Slot (&slots)[Count], const Slot& binding, Target target) {
  for (Slot& slot : slots) {
    if (slot.*target != binding.*target) continue;
    slot.key = binding.key;
    return true;
  }
  return false;
}

}  // namespace

// The index is not checked here; the functions below test the port before they call. The reference
// leads into the live table.
PortKeys& port_keys(u32 port) {
  EnsureReady();
  return g_keyboardBindings[port];
}

bool key_bindings_ready() { return g_initialized; }
void forget_key_bindings() { g_initialized = false; }

void save_keyboard_bindings() {
  // A save before the first use would otherwise overwrite the file with an empty table.
  EnsureReady();
  const std::string path = configuration_path("keyboard_bindings.dat");
  if (path.empty()) return;
  constexpr u16 kUnused = 0;
  std::string bytes(kMagic);
  AppendField(bytes, k_keyboardVersion);
  // Fills the header with zeros up to the place where loading expects the first port.
  bytes.resize(kHeaderSize);
  for (const PortKeys& keys : g_keyboardBindings) {
    AppendField(bytes, keys.active);
    for (const PADKeyButtonBinding& slot : keys.buttons) {
      AppendField(bytes, slot.key);
      AppendField(bytes, slot.padButton);
      AppendField(bytes, kUnused);
    }
    for (const PADKeyAxisBinding& slot : keys.axes) {
      AppendField(bytes, slot.key);
      AppendField(bytes, slot.padAxis);
      AppendField(bytes, kUnused);
    }
  }
  // A failure is only logged; the bindings in memory stay as they are.
  if (const std::error_code error = platform::ReplaceFile(path, bytes)) {
    Log.report(OCHRE_LOG_WARNING, "save_keyboard_bindings: failed to open {} for writing: {}", path,
               error.message());
  }
}

}  // namespace ochre::input

using namespace ochre::input;

// On null, count is not written. Otherwise the pointer leads into the live table, so writing
// through it changes the bindings at once, but not the file.
PADKeyButtonBinding* PADGetKeyButtonBindings(u32 port, u32* count) {
  if (port >= kPadPorts || port_keys(port).active != 1) return nullptr;
  *count = kPadButtonSlots;
  return port_keys(port).buttons;
}

PADKeyAxisBinding* PADGetKeyAxisBindings(u32 port, u32* count) {
  if (port >= kPadPorts || port_keys(port).active != 1) return nullptr;
  *count = kPadAxisSlots;
  return port_keys(port).axes;
}

// Works on an inactive port too, so keys can be set before the keyboard is turned on.
bool PADSetKeyButtonBinding(u32 port, PADKeyButtonBinding binding) {
  return port < kPadPorts &&
         SetKey(port_keys(port).buttons, binding, &PADKeyButtonBinding::padButton);
}

// Needs kPadButtonSlots entries, in any order. It stops at the first one that is refused, and
// those before it stay changed.
bool PADSetKeyButtonBindings(u32 port, const PADKeyButtonBinding* bindings) {
  return std::all_of(bindings, bindings + kPadButtonSlots, [port](PADKeyButtonBinding binding) {
    return PADSetKeyButtonBinding(port, binding);
  });
}

bool PADSetKeyAxisBinding(u32 port, PADKeyAxisBinding binding) {
  return port < kPadPorts && SetKey(port_keys(port).axes, binding, &PADKeyAxisBinding::padAxis);
}

// Needs kPadAxisSlots entries and, like the button version, keeps what it has set before a
// refusal.
bool PADSetKeyAxisBindings(u32 port, const PADKeyAxisBinding* bindings) {
  return std::all_of(bindings, bindings + kPadAxisSlots, [port](PADKeyAxisBinding binding) {
    return PADSetKeyAxisBinding(port, binding);
  });
}

// Keys are not required here. A port saved as active without any key is turned off again by Repair
// at the next load.
void PADSetKeyboardActive(u32 port, bool active) {
  if (port < kPadPorts) port_keys(port).active = active;
}

// Turns the keyboard off for the port as well, since the defaults are inactive.
void PADClearKeyBindings(u32 port) {
  if (port < kPadPorts) port_keys(port) = kDefaultKeys;
}
