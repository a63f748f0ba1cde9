/*
 * Makes GPU textures and fills them. The makers choose format and usage and leave the creation to
 * CreateTexture; game data then passes through the CPU decoders where its format needs it, and
 * UploadLevels queues it level by level. CMPR images can go to the GPU decoder instead, with
 * write_texture as the fallback. The level count is settled when the texture is made, so
 * conversion and upload read it from the texture, not from the caller's request.
 */
#include "ochre/texture/texture_factory.h"

#include <algorithm>
#include <cstdlib>
#include <sstream>
#include <string>

#include <webgpu/webgpu_cpp_print.h>

#include "ochre.h"
#include "ochre/core/log.h"
#include "ochre/device/device.h"
#include "ochre/texture/arbitrary_mips.h"
#include "ochre/texture/cmpr_decode.h"
#include "ochre/texture/decode_pool.h"
#include "ochre/texture/texture_decode.h"
#include "ochre/texture/tile_layout.h"

namespace ochre::gfx {
namespace {

constexpr Module Log{"ochre::gfx"};

TexturePtr CreateTexture(u32 width, u32 height, u32 mipCount, wgpu::TextureFormat format,
                         u32 gxFormat, std::string_view label, wgpu::TextureUsage usage) {
  const wgpu::TextureDescriptor descriptor{
      .label = label,
      .usage = usage,
      .size = {width, height, 1},
      .format = format,
      .mipLevelCount = mipCount,
  };
  wgpu::Texture texture = webgpu::g_device.CreateTexture(&descriptor);
  const std::string viewLabel = fmt::format("{} view", label);
  const wgpu::TextureViewDescriptor viewDescriptor{
      .label = std::string_view(viewLabel),
      .format = format,
      .dimension = wgpu::TextureViewDimension::e2D,
      .mipLevelCount = mipCount,
  };
  wgpu::TextureView view = texture.CreateView(&viewDescriptor);
  const bool isTarget = (usage & wgpu::TextureUsage::RenderAttachment) != wgpu::TextureUsage::None;
  return std::make_shared<TextureRef>(std::move(texture), view, isTarget ? view : nullptr, width,
                                      height, format, mipCount, gxFormat);
}

// Queues the levels that `data` holds. `caller` starts the warnings.
void UploadLevels(const TextureRef& texture, ArrayRef<u8> data, const std::string& caller) {
  const TextureFormatInfo info = format_info(texture.format);
  u64 offset = 0;
  for (u32 level = 0; level < texture.mipCount; ++level) {
    // Counted in blocks, rounded up: a BC1 level 10 texels wide has (10 + 3) / 4 = 3 blocks, 24
    // bytes a row. For uncompressed formats a block is one texel.
    const u32 across = (mip_size(texture.width, level) + info.blockWidth - 1) / info.blockWidth;
    const u32 down = (mip_size(texture.height, level) + info.blockHeight - 1) / info.blockHeight;
    const u32 rowBytes = across * info.bytesPerBlock;
    const u64 levelSize = u64{texture.depth} * down * rowBytes;
    // Levels queued before a short one stay valid, so the upload just ends here. This also covers
    // converted data, which may hold fewer levels than the texture has.
    if (data.size() < offset + levelSize) {
      Log.report(OCHRE_LOG_WARNING, "{}: stopping at mip {}: expected at least {} bytes, got {}",
                 caller, level, offset + levelSize, data.size());
      return;
    }
    const wgpu::TexelCopyTextureInfo target{.texture = texture.texture, .mipLevel = level};
    // WriteTexture takes rows of any length, unlike copies from a buffer, which need a multiple of
    // 256 bytes; so the tightly packed rows go in as they are.
    const wgpu::TexelCopyBufferLayout layout{.bytesPerRow = rowBytes, .rowsPerImage = down};
    // Compressed levels are written in whole blocks.
    const wgpu::Extent3D extent{across * info.blockWidth, down * info.blockHeight, texture.depth};
    webgpu::g_queue.WriteTexture(&target, data.data() + offset, levelSize, &layout, &extent);
    g_textureUploadBytesTotal += levelSize;
    offset += levelSize;
  }
  // Callers that do not know their size pass the largest one.
  if (data.size() != 0xFFFFFFFF && data.size() > offset) {
    Log.report(OCHRE_LOG_WARNING, "{}: texture used {} bytes, but given {} bytes", caller, offset,
               data.size());
  }
}

// The texture is made with the usage that the GPU decoder asks for, but keeps GX_TF_CMPR as its
// gxFormat, so write_texture knows how to decode when queue returns false. write_texture also sets
// hasArbitraryMips. On the GPU route no decoded pixels come by here, so a separate check of the
// source data is scheduled, and only if there are smaller levels to compare.
TexturePtr NewCmprTexture(u32 width, u32 height, u32 mipCount, ArrayRef<u8> data,
                          std::string_view label) {
  const TexturePtr texture = new_dynamic_texture_2d(width, height, mipCount, GX_TF_CMPR, label,
                                                    tex_cmpr_decode::kTargetUsage);
  if (!tex_cmpr_decode::queue(texture, data)) {
    write_texture(*texture, data);
  } else if (texture->mipCount > 1) {
    schedule_arbitrary_mip_check(texture, data);
  }
  return texture;
}

}  // namespace

TextureFormatInfo format_info(wgpu::TextureFormat format) {
  switch (format) {
    case wgpu::TextureFormat::R8Unorm: return {1, 1, 1, false};
    case wgpu::TextureFormat::R16Sint:
    case wgpu::TextureFormat::RG8Unorm: return {1, 1, 2, false};
    case wgpu::TextureFormat::R32Float:
    case wgpu::TextureFormat::RGBA8Unorm:
    case wgpu::TextureFormat::BGRA8Unorm: return {1, 1, 4, false};
    case wgpu::TextureFormat::BC1RGBAUnorm: return {4, 4, 8, true};
    case wgpu::TextureFormat::BC3RGBAUnorm:
    case wgpu::TextureFormat::BC5RGUnorm:
    case wgpu::TextureFormat::BC7RGBAUnorm: return {4, 4, 16, true};
    default: break;
  }
  std::ostringstream name;
  name << format;
  // Only the part after the last colon is logged. Without a colon rfind returns npos, and npos + 1
  // wraps to 0, which keeps the whole text.
  const std::string text = name.str();
  Log.fatal("unimplemented texture format {}", text.substr(text.rfind(':') + 1));
}

u64 calc_texture_size(wgpu::TextureFormat format, u32 width, u32 height, u32 mipCount) {
  const TextureFormatInfo info = format_info(format);
  u64 size = 0;
  for (u32 level = 0; level < mipCount; ++level) {
    size += level_bytes({info.blockWidth, info.blockHeight, info.bytesPerBlock},
                        mip_size(width, level), mip_size(height, level));
  }
  return size;
}

// Has to match the format that convert_texture and convert_tlut produce: UploadLevels works out
// row sizes from the texture, not from the converted data.
wgpu::TextureFormat host_format(u32 gxFormat) {
  return is_palette_format(gxFormat) ? wgpu::TextureFormat::R16Sint
                                     : wgpu::TextureFormat::RGBA8Unorm;
}

TexturePtr new_dynamic_texture_2d(u32 width, u32 height, u32 mipCount, u32 gxFormat,
                                  std::string_view label, wgpu::TextureUsage extraUsage) {
  // WebGPU refuses a chain that goes on after 1x1: for 16x16, 8 levels become 5. A count of 0
  // becomes 1.
  const u32 clamped = std::clamp(mipCount, 1u, full_mip_count(width, height));
  if (clamped != mipCount) {
    Log.report(OCHRE_LOG_WARNING, "{}: clamping mip count {} to {} for {}x{} texture", label,
               mipCount, clamped, width, height);
  }
  wgpu::TextureUsage usage =
      extraUsage | wgpu::TextureUsage::CopyDst | wgpu::TextureUsage::TextureBinding;
  // Lets GPU captures copy what draws have bound.
  if (std::getenv("OXBARROW_GPU_CAPTURE_BOUND_TEXTURE") != nullptr)
    usage |= wgpu::TextureUsage::CopySrc;
  return CreateTexture(width, height, clamped, host_format(gxFormat), gxFormat, label, usage);
}

// mipCount is not clamped here, so it has to be valid already. kHostTextureFormat makes
// write_texture upload without conversion.
TexturePtr new_host_texture_2d(u32 width, u32 height, u32 mipCount, wgpu::TextureFormat format,
                               std::string_view label) {
  return CreateTexture(width, height, mipCount, format, kHostTextureFormat, label,
                       wgpu::TextureUsage::CopyDst | wgpu::TextureUsage::TextureBinding);
}

TexturePtr new_static_texture_2d(u32 width, u32 height, u32 mipCount, u32 gxFormat,
                                 ArrayRef<u8> data, bool isPalette, std::string_view label) {
  if (gxFormat == GX_TF_CMPR && !isPalette && tex_cmpr_decode::enabled())
    return NewCmprTexture(width, height, mipCount, data, label);
  const TexturePtr texture = new_dynamic_texture_2d(width, height, mipCount, gxFormat, label);
  const std::string caller = fmt::format("new_static_texture_2d[{}]", label);
  if (gxFormat == kHostTextureFormat || (!isPalette && !needs_decoding(gxFormat))) {
    UploadLevels(*texture, data, caller);
    return texture;
  }
  // A palette has to come with height 1 and one level, as convert_tlut gives a single row: 16
  // entries, 32 bytes, become 64 bytes. Images pass the texture's clamped level count, which
  // spares a second warning.
  const ConvertedTexture converted =
      isPalette ? convert_tlut(gxFormat, width, data)
                : convert_texture(gxFormat, width, height, texture->mipCount, data);
  // Bytes that could not be converted are no pixels: the texture stays black.
  if (converted.data.empty()) return texture;
  texture->hasArbitraryMips = converted.hasArbitraryMips;
  UploadLevels(*texture, converted.data, caller);
  return texture;
}

void write_texture(TextureRef& texture, ArrayRef<u8> data) {
  if (texture.gxFormat == kHostTextureFormat || !needs_decoding(texture.gxFormat)) {
    texture.hasArbitraryMips = false;
    UploadLevels(texture, data, "write_texture");
    return;
  }
  const ConvertedTexture converted =
      convert_texture(texture.gxFormat, texture.width, texture.height, texture.mipCount, data);
  texture.hasArbitraryMips = converted.hasArbitraryMips;
  // After a failed conversion the texture keeps the pixels it had.
  if (!converted.data.empty()) UploadLevels(texture, converted.data, "write_texture");
}

// gxFormat is just recorded here; the pixels have the format of the surface, since a copy between
// textures needs matching formats.
TexturePtr new_render_texture(u32 width, u32 height, u32 gxFormat, std::string_view label) {
  return CreateTexture(
      width, height, 1, webgpu::g_graphicsConfig.surfaceConfiguration.format, gxFormat, label,
      wgpu::TextureUsage::CopySrc | wgpu::TextureUsage::CopyDst |
          wgpu::TextureUsage::TextureBinding | wgpu::TextureUsage::RenderAttachment);
}

// Without CopyDst, write_texture cannot fill this one; its pixels come from a render pass.
TexturePtr new_conv_texture(u32 width, u32 height, u32 gxFormat, std::string_view label) {
  return CreateTexture(width, height, 1, host_format(gxFormat), gxFormat, label,
                       wgpu::TextureUsage::CopySrc | wgpu::TextureUsage::TextureBinding |
                           wgpu::TextureUsage::RenderAttachment);
}

}  // namespace ochre::gfx

// UploadLevels adds sizes after conversion: an 8x8 I4 image, 32 bytes in guest memory, counts 256.
u64 ochre_get_texture_upload_bytes_total() { return ochre::gfx::g_textureUploadBytesTotal; }

void ochre_set_parallel_texture_decode(bool enabled) {
  ochre::gfx::g_parallelTextureDecode = enabled;
}

void ochre_set_gpu_cmpr_decode(bool enabled) { ochre::gfx::tex_cmpr_decode::set_enabled(enabled); }
