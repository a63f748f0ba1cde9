// Samplers from the game's mode words. No device is needed.
#include <gtest/gtest.h>

#include <memory>

#include "ochre/device/device.h"
#include "ochre/sampling/texture_bind.h"

namespace ochre::gfx {
namespace {

using Filter = wgpu::FilterMode;
using Mip = wgpu::MipmapFilterMode;

constexpr u32 kLinearMag = 1 << 4;
constexpr u32 MinFilter(u32 code) { return code << 5; }
// Lod(8, 32) asks for levels 0.5 to 2.
constexpr u32 Lod(u32 min, u32 max) { return min | max << 8; }  // in 1/16

TEST(TextureSampler, FollowsModesAndMips) {
  enum Mips { kPlain, kArbitrary, kReplacement };
  struct Case {
    u32 mode0, mode1;
    Mips mips;
    Filter min;
    Mip between;
    f32 lodMin, lodMax;
  };
  // Codes 0 and 4 do not use lower levels, so the range collapses to 0 whatever the game set, even
  // with arbitrary mips. Code 5 blends between levels when the mips are arbitrary. A replacement
  // ignores the game's filter and range and uses all five levels, 0 to 4. For a reversed range of
  // 3 to 1 the maximum is raised to the minimum.
  const Case kCases[] = {
      {MinFilter(0), Lod(8, 32), kPlain, Filter::Nearest, Mip::Undefined, 0, 0},
      {MinFilter(4), Lod(8, 32), kPlain, Filter::Linear, Mip::Undefined, 0, 0},
      {MinFilter(1), Lod(8, 32), kPlain, Filter::Nearest, Mip::Nearest, 0.5f, 2},
      {MinFilter(6), Lod(0, 32), kPlain, Filter::Linear, Mip::Linear, 0, 2},
      {MinFilter(5), Lod(0, 32), kArbitrary, Filter::Linear, Mip::Linear, 0, 2},
      {MinFilter(4), Lod(0, 32), kArbitrary, Filter::Linear, Mip::Undefined, 0, 0},
      {MinFilter(0), Lod(0, 0), kReplacement, Filter::Linear, Mip::Linear, 0, 4},
      // An empty range would be refused by the device.
      {MinFilter(6), Lod(48, 16), kPlain, Filter::Linear, Mip::Linear, 3, 3},
  };
  for (const Case& c : kCases) {
    TextureBind bind;
    // The GPU handles are null, as get_descriptor needs only the level count and the flags.
    bind.texture = std::make_shared<TextureRef>(
        nullptr, nullptr, nullptr, 16, 16, wgpu::TextureFormat::RGBA8Unorm, 5, kHostTextureFormat);
    bind.texture->hasArbitraryMips = c.mips == kArbitrary;
    bind.texture->isReplacement = c.mips == kReplacement;
    bind.texObj.mode0 = c.mode0;
    bind.texObj.mode1 = c.mode1;
    const wgpu::SamplerDescriptor sampler = bind.get_descriptor();
    EXPECT_EQ(sampler.minFilter, c.min) << std::hex << c.mode0;
    EXPECT_EQ(sampler.mipmapFilter, c.between) << std::hex << c.mode0;
    EXPECT_EQ(sampler.lodMinClamp, c.lodMin) << std::hex << c.mode0;
    EXPECT_EQ(sampler.lodMaxClamp, c.lodMax) << std::hex << c.mode0;
  }
}

TEST(TextureSampler, AnisotropyNeedsLinearFilters) {
  struct Case {
    // most is the highest level allowed, chosen the user's setting, where 0 leaves the decision to
    // the game.
    u16 most, chosen;
    u32 gameLevel, mode0;
    u16 expected;
  };
  constexpr u32 kAllLinear = kLinearMag | MinFilter(6);
  // With a maximum of 16 the game's three settings give 1, 8 and 16. A maximum of 2 or 0 still
  // yields at least 1 for them. A chosen value overrides the game but is cut to the maximum, so 32
  // becomes 16. If any of the three filters is not linear, the result is 1 regardless of both.
  constexpr Case kCases[] = {
      {16, 0, GX_ANISO_1, kAllLinear, 1},
      {16, 0, GX_ANISO_2, kAllLinear, 8},
      {16, 0, GX_ANISO_4, kAllLinear, 16},
      {2, 0, GX_ANISO_2, kAllLinear, 1},
      {0, 0, GX_ANISO_4, kAllLinear, 1},
      {16, 4, GX_ANISO_1, kAllLinear, 4},
      {16, 32, GX_ANISO_1, kAllLinear, 16},
      {16, 4, GX_ANISO_4, MinFilter(6), 1},
      {16, 4, GX_ANISO_4, kLinearMag | MinFilter(5), 1},
  };
  for (const Case& c : kCases) {
    // These settings are global and keep the last case's values after the test, so each case sets
    // both before it asks for a descriptor.
    webgpu::g_graphicsConfig.maxTextureAnisotropy = c.most;
    webgpu::g_graphicsConfig.textureAnisotropy = c.chosen;
    TextureBind bind;
    // The game's level sits from bit 19 upwards in the first mode word, above the filter bits. No
    // texture is set, so the descriptor has to be built without one.
    bind.texObj.mode0 = c.mode0 | c.gameLevel << 19;
    EXPECT_EQ(bind.get_descriptor().maxAnisotropy, c.expected)
        << c.most << " " << c.chosen << " " << c.gameLevel;
  }
}

}  // namespace
}  // namespace ochre::gfx
