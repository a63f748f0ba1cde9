// Packs pictures into the console's texture formats. Sizes must be whole tiles, but for the lowest
// levels of a mipmap chain, which are padded.
#pragma once

#include "tool/art/image.h"

std::vector<u8> EncodeI4(const Image& image);  // red as intensity
std::vector<u8> EncodeC8(const Image& image);  // red as index / 255
std::vector<u8> EncodeIA8(const Image& image);
std::vector<u8> EncodeRGB5A3(const Image& image);
std::vector<u8> EncodeRGBA8(const Image& image);
// Compressed, opaque, with all levels down to one texel.
std::vector<u8> EncodeCMPRWithMipmaps(const Image& image);

u16 PackRGB5A3(const Colour& colour);
