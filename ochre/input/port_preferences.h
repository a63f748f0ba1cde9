// Which controller the player has put on which port, kept from run to run in controller_ports.dat.
//
// A controller is recognised by SDL's GUID, its serial number, the socket it is plugged into and
// the seat it had: the more agrees, the stronger its claim.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "pad.h"

namespace ochre::input {

struct GameController;

struct ControllerIdentity {
  std::string guid;    // 32 hexadecimal digits
  std::string serial;  // normalised
  std::string path;
  s32 connectSlot = -1;
};

struct PortPreference {
  enum State : u8 { kNone = 0, kLeftEmpty = 1, kOwned = 2 };
  State state = kNone;
  ControllerIdentity owner;
};
using PortPreferences = std::array<PortPreference, kPadPorts>;

// The file's contents, version 3; version 2 is read too. Nothing when any part is invalid.
std::optional<PortPreferences> parse_port_preferences(std::string_view bytes);
std::string format_port_preferences(const PortPreferences& preferences);

// How strongly a controller claims an owned port, 1 to 5; 0: not at all.
s32 claim_strength(const ControllerIdentity& owner, const ControllerIdentity& controller);

bool has_port_preference(u32 port);
// Gives every port with a preference to the controller with the strongest claim. One that is merely
// of the owner's model keeps a port without a preference. Some lose their port.
void apply_port_preferences();
// The port belongs to this controller from now on, or stays empty (null).
void persist_controller_for_player(u32 port, const GameController* controller);

void forget_port_preferences();  // the next use reads the file again

}  // namespace ochre::input
