/*
 * Keeps the process-wide counts of live textures and their estimated bytes in step with the
 * handles: the constructor adds, the destructor subtracts the same estimate, and swap_image
 * exchanges what the estimate is made of, so the sums hold.
 */
#include "ochre/texture/texture_ref.h"

#include <utility>

namespace ochre::gfx {
namespace {

// The smaller levels add a quarter, a sixteenth and so on, together about a third: 64x64 gives
// 16384, with mips 21845.
u64 EstimateBytes(const TextureRef& texture) {
  const u64 levelZero = u64{texture.width} * texture.height * texture.depth * 4;
  return texture.mipCount > 1 ? levelZero + levelZero / 3 : levelZero;
}

}  // namespace

std::atomic<u64> g_liveTextureCount{0};
std::atomic<u64> g_liveTextureBytes{0};
std::atomic<u64> g_textureUploadBytesTotal{0};
u64 g_droppedTextures = 0;

TextureRef::TextureRef(wgpu::Texture texture_, wgpu::TextureView view_,
                       wgpu::TextureView attachmentView_, u32 width_, u32 height_,
                       wgpu::TextureFormat format_, u32 mipCount_, u32 gxFormat_)
    : texture(std::move(texture_)),
      view(std::move(view_)),
      attachmentView(std::move(attachmentView_)),
      width(width_),
      height(height_),
      format(format_),
      mipCount(mipCount_),
      gxFormat(gxFormat_) {
  ++g_liveTextureCount;
  g_liveTextureBytes += EstimateBytes(*this);
}

TextureRef::~TextureRef() {
  --g_liveTextureCount;
  g_liveTextureBytes -= EstimateBytes(*this);
}

void TextureRef::swap_image(TextureRef& other) {
  std::swap(texture, other.texture);
  std::swap(view, other.view);
  std::swap(attachmentView, other.attachmentView);
  std::swap(width, other.width);
  std::swap(height, other.height);
  std::swap(depth, other.depth);
  std::swap(format, other.format);
  std::swap(mipCount, other.mipCount);
  std::swap(extraLevels, other.extraLevels);
  std::swap(gxFormat, other.gxFormat);
  // An atomic cannot go through std::swap. lastUse, dropped and isReplacement are left out and
  // stay with their handle.
  hasArbitraryMips = other.hasArbitraryMips.exchange(hasArbitraryMips);
}

}  // namespace ochre::gfx
