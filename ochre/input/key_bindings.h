// Keys and mouse buttons that take the place of a port's controller, kept in keyboard_bindings.dat.
#pragma once

#include "pad.h"

namespace ochre::input {

struct PortKeys {
  PADKeyButtonBinding buttons[kPadButtonSlots];
  PADKeyAxisBinding axes[kPadAxisSlots];
  // A file may hold other values than 0 and 1: reading takes them for on, the settings for off.
  u8 active;
};

// The port's bindings: on first use the defaults, then what the file holds. `port` is below 4.
PortKeys& port_keys(u32 port);
bool key_bindings_ready();  // whether that first use has been
void save_keyboard_bindings();
void forget_key_bindings();  // the next use starts afresh

}  // namespace ochre::input
