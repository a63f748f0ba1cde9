// The renderer's handle for every GPU texture that holds game imagery.
//
// Always held through a shared pointer: draws, copies and caches share one texture, and a frame
// still being encoded keeps it alive. Makers are in texture_factory.h.
#pragma once

#include <atomic>
#include <memory>

#include <webgpu/webgpu_cpp.h>

#include "platform/types.h"

namespace ochre::gfx {

// gxFormat of data that is already in the GPU's format and uploads unconverted.
inline constexpr u32 kHostTextureFormat = 0xFFFFFFFF;

struct TextureRef {
  TextureRef(wgpu::Texture texture, wgpu::TextureView view, wgpu::TextureView attachmentView,
             u32 width, u32 height, wgpu::TextureFormat format, u32 mipCount, u32 gxFormat);
  ~TextureRef();  // any thread
  TextureRef(const TextureRef&) = delete;
  TextureRef& operator=(const TextureRef&) = delete;

  // Takes the other's picture and gives it this one's. Every holder draws it from the next use on.
  void swap_image(TextureRef& other);

  wgpu::Texture texture;
  wgpu::TextureView view;            // all levels; what draws sample
  wgpu::TextureView attachmentView;  // render targets only; the same view as `view`
  u32 width;                         // of level 0, in texels
  u32 height;
  u32 depth = 1;
  wgpu::TextureFormat format;
  u32 mipCount;
  u32 extraLevels = 0;  // larger than the game's largest one
  u32 gxFormat;  // format in which data arrives, or kHostTextureFormat
  // The game's mip levels are images of their own, not downscales of level 0: the sampler then
  // blends between levels. A background check may set it after the texture is in use.
  std::atomic<bool> hasArbitraryMips{false};
  bool isReplacement = false;  // from a replacement pack: sampled linearly over its whole chain
  u32 lastUse = 0;             // frame in which a draw last sampled it. Decoding thread
  bool dropped = false;        // there was no room, or a replacement has come: caches let it go
};

using TexturePtr = std::shared_ptr<TextureRef>;

// Process-wide counters; any thread.
extern std::atomic<u64> g_liveTextureCount;
extern std::atomic<u64> g_liveTextureBytes;  // an estimate: 4 bytes a texel, a third more with mips
extern std::atomic<u64> g_textureUploadBytesTotal;

// How many textures were marked as dropped. Decoding thread.
extern u64 g_droppedTextures;

}  // namespace ochre::gfx
