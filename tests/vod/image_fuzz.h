// Opens and reads whatever bytes claim to be a disc image. Only a DiscError may come out of it.
//
// Inputs describe a mostly empty file: its size (8 bytes), then pieces of place (4 bytes), length
// (2 bytes) and content, all big-endian. A whole image would be too large to mutate.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/types.h"

void TryImage(std::span<const u8> input);

std::vector<u8> DescribeImage(std::span<const u8> image);
