// The game's art as one block of bytes, and where each piece lies in it. The guest finds the pieces
// by the generated offsets, in the executable's own copy and in the file on the disc alike.
#pragma once

#include <string>
#include <vector>

#include "tool/big_endian_bytes.h"

struct Asset {
  std::string name;  // "FontTexture"
  u32 offset;
  u32 size;
};

class AssetPack {
 public:
  // The graphics processor takes textures and arrays at multiples of 32 bytes.
  void Add(std::string name, std::span<const u8> bytes) {
    bytes_.AlignTo(32);
    assets_.push_back(
        {std::move(name), static_cast<u32>(bytes_.Size()), static_cast<u32>(bytes.size())});
    bytes_.PutAt(bytes_.Size(), bytes);
  }
  std::vector<u8> Bytes() const {
    BigEndianBytes whole = bytes_;
    whole.AlignTo(32);
    return whole.Bytes();
  }
  const std::vector<Asset>& Assets() const { return assets_; }

 private:
  BigEndianBytes bytes_;
  std::vector<Asset> assets_;
};
