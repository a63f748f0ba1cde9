// What a gamepad's buttons and axes mean to the game: defaults by kind of controller, and a file
// for each model in the configuration folder.
#pragma once

#include <string>
#include <string_view>

#include "ochre/input/game_controller.h"

namespace ochre::input {

PADDeadZones default_dead_zones(const GameController& controller);

// The file's name. Whatever a device calls itself, the file stays in its folder.
std::string mapping_file_name(std::string_view controllerName, u16 vendor, u16 product);

}  // namespace ochre::input

// The default buttons, and no alternate ones. Axes and dead zones stay.
void __PADSetDefaultMapping(ochre::input::GameController& controller);
// Defaults, then what the file holds. Everybody who needs a mapping calls it while !mappingLoaded;
// without a port the mapping stays unloaded.
void __PADLoadMapping(ochre::input::GameController& controller);
