// From a parsed TOML document to the record of settings.
#pragma once

#include <string_view>
#include <toml.hpp>

#include "runtime_config.h"

// Takes every key that has the right type and an accepted value; everything else stays unset, in
// silence but for a graphics interface that doesn't exist.
RuntimeUserConfig ParseConfigDocument(const toml::value& document);

// Appends the folders of a list separated by semicolons.
void AppendOverlayRoots(RuntimeUserConfig& config, std::string_view text);

// [controller] keys of the twelve buttons, in the order of RuntimeUserConfig::controller_buttons.
inline constexpr std::string_view kControllerButtonKeys[] = {
    "a", "b", "x", "y", "start", "z", "l", "r", "up", "down", "left", "right"};
