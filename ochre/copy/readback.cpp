/*
 * Carries a copy from the queue to the bytes for guest memory. EnsureNativeTexture comes before
 * RecordReadback, which draws the scaling pass with the target and uniform prepared there and then
 * copies the texture into a buffer. Once that buffer is mapped, EncodeReadback packs its texels
 * for the console. NotifyGuestWrite passes the written range to the host's hook.
 */
#include "ochre/copy/readback.h"

#include <algorithm>

#include "ochre/core/config.h"
#include "ochre/device/device.h"
#include "ochre/sampling/copy_conversion.h"
#include "ochre/staging/staging.h"
#include "ochre/texture/texture_factory.h"

namespace ochre::gfx::efb_ram {

void Queue(std::vector<PendingCopy>& queue, PendingCopy copy) {
  const auto same = std::ranges::find(queue, copy.destination, &PendingCopy::destination);
  // The newer copy takes over the old one's position in the queue, and nothing of the old record
  // remains.
  if (same != queue.end())
    *same = std::move(copy);
  else
    queue.push_back(std::move(copy));
}

void EnsureNativeTexture(PendingCopy& copy, TexturePtr* kept) {
  if (!copy.NeedsScaling()) return;
  if (copy.nativeTexture == nullptr) {
    // The kept target is reused only at exactly this size; otherwise the new one replaces it in
    // the slot.
    if (kept != nullptr && *kept != nullptr && (*kept)->width == copy.width &&
        (*kept)->height == copy.height) {
      copy.nativeTexture = *kept;
    } else {
      copy.nativeTexture =
          new_conv_texture(copy.width, copy.height, GX_TF_RGBA8, "GX EFB RAM native readback");
      if (kept != nullptr) *kept = copy.nativeTexture;
    }
  } else if (copy.uniformEpoch == staging_epoch()) {
    // The uniform of this batch still holds. In a later epoch only the uniform is pushed again,
    // and the target stays.
    return;
  }
  const tex_copy_conv::UVTransform unchanged;
  copy.uniform = push_uniform(reinterpret_cast<const u8*>(&unchanged), sizeof(unchanged));
  copy.uniformEpoch = staging_epoch();
}

bool RecordReadback(const wgpu::CommandEncoder& encoder, const PendingCopy& copy, const char* label,
                    Readback& out) {
  if (copy.nativeTexture != nullptr) {
    // Half a depth value from here and half from there would be a depth nowhere near either.
    const bool linear = copy.format != GX_TF_Z16 && copy.format != GX_TF_Z24X8;
    // Recorded ahead of the buffer copy in the same encoder, so that the copy reads the scaled
    // picture.
    tex_copy_conv::blit(encoder, {.format = GX_TF_RGBA8,
                                  .source = copy.texture->view,
                                  .uniform = copy.uniform,
                                  .target = copy.nativeTexture,
                                  .linear = linear});
  }
  const TextureRef& texture = copy.readTexture();
  // 100 texels are 400 bytes and get a pitch of 512; 64 texels are exactly 256 and stay so.
  out.pitch = (texture.width * 4 + 255) / 256 * 256;  // buffer copies want rows of 256 bytes
  const u64 size = u64{texture.height} * out.pitch;
  // A larger buffer is replaced too, not just one that is too small.
  if (out.buffer == nullptr || out.buffer.GetSize() != size) {
    const wgpu::BufferDescriptor descriptor{
        .label = label,
        .usage = wgpu::BufferUsage::MapRead | wgpu::BufferUsage::CopyDst,
        .size = size};
    out.buffer = webgpu::g_device.CreateBuffer(&descriptor);
    if (out.buffer == nullptr) return false;
  }
  const wgpu::TexelCopyTextureInfo source{.texture = texture.texture};
  const wgpu::TexelCopyBufferInfo target{
      .layout = {.bytesPerRow = out.pitch, .rowsPerImage = texture.height}, .buffer = out.buffer};
  const wgpu::Extent3D extent{texture.width, texture.height, 1};
  encoder.CopyTextureToBuffer(&source, &target, &extent);
  out.destination = copy.destination;
  out.format = copy.format;
  out.width = copy.width;
  out.height = copy.height;
  // Kept apart from the copy's own size: encode bridges a difference by taking the nearest texel.
  out.sourceWidth = texture.width;
  out.sourceHeight = texture.height;
  out.order = copy.order;
  out.awaited = copy.awaited;
  out.pixelOrder = texture.format == wgpu::TextureFormat::BGRA8Unorm ? HostPixelOrder::BGRA
                                                                     : HostPixelOrder::RGBA;
  return true;
}

std::vector<u8> EncodeReadback(const Readback& readback, const char* what) {
  // The buffer must be mapped for reading by now. A null range makes encode return false, which
  // ends in the log line below.
  const auto* texels =
      static_cast<const u8*>(readback.buffer.GetConstMappedRange(0, readback.buffer.GetSize()));
  // An unsupported format has size 0, which encode refuses as well.
  std::vector<u8> bytes(encoded_size(readback.format, readback.width, readback.height));
  if (encode(bytes.data(), bytes.size(), readback.format, readback.width, readback.height, texels,
             readback.sourceWidth, readback.sourceHeight, readback.pitch, readback.pixelOrder)) {
    return bytes;
  }
  Log.report(OCHRE_LOG_ERROR, "Failed to encode {} copy format=0x{:x} size={}x{}", what,
             static_cast<u32>(readback.format), readback.width, readback.height);
  return {};
}

void NotifyGuestWrite(std::span<u8> written) {
  if (g_guestWriteNotifyHook != nullptr) g_guestWriteNotifyHook(written.data(), written.size());
}

}  // namespace ochre::gfx::efb_ram
