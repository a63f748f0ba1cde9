#include "ochre/texture/texture_ref.h"

#include <utility>

namespace ochre::gfx {
namespace {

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

}  // namespace ochre::gfx
