// Pictures as PNG files.
#pragma once

#include <span>
#include <string>

#include "platform/types.h"

// The file's contents; empty when the picture is too large for one. Rows from top to bottom, each
// pixel as red, green, blue and, with four channels, alpha.
std::string EncodePng(std::span<const u8> pixels, u32 width, u32 height, u32 channels);
