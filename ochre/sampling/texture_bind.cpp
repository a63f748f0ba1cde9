/*
 * Turns the register words kept in a TextureBind into a sampler descriptor, and holds the array of
 * binds, one for each texture map. get_descriptor reads wrap, filters, level range and anisotropy
 * from mode0 and mode1. The bound texture can then override them: a replacement is sampled over
 * its own levels, and extra levels shift the game's range. Anisotropy comes last because it
 * depends on the filters finally chosen.
 */
#include "ochre/sampling/texture_bind.h"

#include <algorithm>
#include <cmath>

#include "ochre/core/never_destroyed.h"
#include "ochre/device/device.h"
#include "ochre/state/key_queries.h"

namespace ochre::gfx {
namespace {

using Filter = wgpu::FilterMode;
using MipFilter = wgpu::MipmapFilterMode;

struct MinFilter {
  Filter within;
  MipFilter between;  // undefined: only level 0 is used
};
// By the hardware's code.
constexpr MinFilter kMinFilters[] = {
    {Filter::Nearest, MipFilter::Undefined}, {Filter::Nearest, MipFilter::Nearest},
    {Filter::Nearest, MipFilter::Linear},    {Filter::Nearest, MipFilter::Undefined},
    {Filter::Linear, MipFilter::Undefined},  {Filter::Linear, MipFilter::Nearest},
    {Filter::Linear, MipFilter::Linear},     {Filter::Nearest, MipFilter::Undefined},
};

wgpu::AddressMode ToAddressMode(u32 wrap) {
  constexpr wgpu::AddressMode kModes[] = {wgpu::AddressMode::ClampToEdge, wgpu::AddressMode::Repeat,
                                          wgpu::AddressMode::MirrorRepeat};
  // The callers pass two bits, so a 3 can arrive here, one past the end of kModes.
  if (wrap > GX_MIRROR) gx::Log.fatal("invalid wrap mode {}", wrap);
  return kModes[wrap];
}

// The player's setting goes before the game's.
u16 Anisotropy(u32 gameLevel) {
  const webgpu::GraphicsConfig& config = webgpu::g_graphicsConfig;
  if (config.textureAnisotropy >= 2) return std::min<u16>(config.textureAnisotropy, 16);
  const u16 most = config.maxTextureAnisotropy;
  // GX_ANISO_2 gets half the limit, rounded down: 16 gives 8, 4 gives 2, and 3 or less gives 1.
  if (gameLevel == GX_ANISO_2) return most > 3 ? most / 2 : 1;
  if (gameLevel == GX_ANISO_4) return most >= 2 ? most : 1;
  return 1;
}

}  // namespace

namespace {
NeverDestroyed<std::array<TextureBind, gx::kTexMapCount>> s_boundTextures;
}
std::array<TextureBind, gx::kTexMapCount>& g_boundTextures = s_boundTextures.value;

wgpu::SamplerDescriptor TextureBind::get_descriptor() const {
  const u32 mode = texObj.mode0;
  wgpu::SamplerDescriptor descriptor;
  descriptor.label = "Generated Filtering Sampler";
  descriptor.addressModeU = ToAddressMode(mode & 3);
  descriptor.addressModeV = ToAddressMode(mode >> 2 & 3);
  descriptor.addressModeW = wgpu::AddressMode::Repeat;
  descriptor.magFilter = (mode >> 4 & 1) != 0 ? Filter::Linear : Filter::Nearest;

  // Three bits index eight entries, so no register value falls outside the table.
  const MinFilter filter = kMinFilters[mode >> 5 & 7];
  descriptor.minFilter = filter.within;
  descriptor.mipmapFilter = filter.between;
  descriptor.lodMinClamp = 0;
  descriptor.lodMaxClamp = 0;
  // The game's filter and range do not count for a replacement. A mipCount of 0 is taken as 1,
  // else the unsigned subtraction would wrap.
  if (texture && texture->isReplacement) {
    descriptor.minFilter = Filter::Linear;
    descriptor.mipmapFilter = MipFilter::Linear;
    descriptor.lodMaxClamp = static_cast<f32>(std::max(texture->mipCount, 1u) - 1);
  } else if (filter.between != MipFilter::Undefined) {
    if (texture && texture->hasArbitraryMips) descriptor.mipmapFilter = MipFilter::Linear;
    // The game counts from its own largest level.
    const u32 extra = texture ? texture->extraLevels * 16 : 0;
    // Both are in sixteenths of a level. With one extra level, a range of 16 to 32 becomes levels
    // 2 to 3, but a first of 0 stays 0 so that the extra level is still reached.
    const u32 first = texObj.mode1 & 0xFF, last = texObj.mode1 >> 8 & 0xFF;
    descriptor.lodMinClamp = first == 0 ? 0 : static_cast<f32>(first + extra) / 16;
    // The registers may hold an empty range, which the device refuses.
    descriptor.lodMaxClamp = std::max(descriptor.lodMinClamp, static_cast<f32>(last + extra) / 16);
  }
  // WebGPU accepts an anisotropy above 1 only when all three filters are linear.
  const bool linear = descriptor.magFilter == Filter::Linear &&
                      descriptor.minFilter == Filter::Linear &&
                      descriptor.mipmapFilter == MipFilter::Linear;
  descriptor.maxAnisotropy = linear ? Anisotropy(mode >> 19 & 3) : 1;
  return descriptor;
}

}  // namespace ochre::gfx
