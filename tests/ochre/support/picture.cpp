/*
 * Turns GPU textures into pictures in memory, and pictures into PNG files. ReadTexture copies one
 * mip level into a buffer the processor can map, blocks until the GPU is done, and then removes
 * the row padding and evens out the channel order, so that tests can compare plain RGBA pixels.
 * Failures along the way are thrown as exceptions.
 */
#include "tests/ochre/support/picture.h"

#include <png.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <utility>

#include "ochre/device/device.h"
#include "ochre/frame/frame.h"
#include "ochre/staging/staging.h"

namespace test {

std::ostream& operator<<(std::ostream& out, const Color& color) {
  // A u8 would be printed as a character, hence the conversion to int.
  return out << '(' << int{color.r} << ", " << int{color.g} << ", " << int{color.b} << ", "
             << int{color.a} << ')';
}

Picture ReadTexture(const wgpu::Texture& texture, u32 level) {
  using namespace ochre;
  // A level never gets smaller than one texel: for 37 x 21, level 5 is 1 x 1, although 21 >> 5 is
  // 0.
  Picture picture{
      std::max(texture.GetWidth() >> level, 1u), std::max(texture.GetHeight() >> level, 1u), {}};
  // WebGPU wants the rows of a buffer copy to start at multiples of 256 bytes. A width of 37 needs
  // 148 bytes and gets 256; 65 needs 260 and gets 512.
  const u32 bytesPerRow = (picture.width * 4 + 255) / 256 * 256;
  const u64 size = u64{bytesPerRow} * picture.height;
  wgpu::BufferDescriptor descriptor;
  descriptor.size = size;
  descriptor.usage = wgpu::BufferUsage::MapRead | wgpu::BufferUsage::CopyDst;
  const wgpu::Buffer buffer = webgpu::g_device.CreateBuffer(&descriptor);

  const wgpu::CommandEncoder encoder = webgpu::g_device.CreateCommandEncoder();
  wgpu::TexelCopyTextureInfo from;
  from.texture = texture;
  from.mipLevel = level;
  wgpu::TexelCopyBufferInfo to;
  to.buffer = buffer;
  to.layout.bytesPerRow = bytesPerRow;
  to.layout.rowsPerImage = picture.height;
  const wgpu::Extent3D extent{picture.width, picture.height, 1};
  encoder.CopyTextureToBuffer(&from, &to, &extent);
  // The copy is submitted before the mapping is requested, so the mapping completes only after the
  // copy has filled the buffer.
  submit_staging_commands(encoder.Finish());

  const wgpu::Future mapped =
      buffer.MapAsync(wgpu::MapMode::Read, 0, size, wgpu::CallbackMode::WaitAnyOnly,
                      [](wgpu::MapAsyncStatus, wgpu::StringView) {});
  // The limit is in nanoseconds: 60 seconds. Success means only that the mapping has finished, not
  // that it worked; a failed one shows as a null range below.
  if (webgpu::g_instance.WaitAny(mapped, 60'000'000'000) != wgpu::WaitStatus::Success) {
    throw std::runtime_error("reading a texture back timed out");
  }
  const u8* bytes = static_cast<const u8*>(buffer.GetConstMappedRange(0, size));
  if (bytes == nullptr) throw std::runtime_error("reading a texture back failed");
  picture.pixels.resize(u64{picture.width} * picture.height);
  // Row by row, because the buffer's rows are padded and the picture's are not.
  for (u32 y = 0; y < picture.height; ++y) {
    std::memcpy(picture.pixels.data() + u64{y} * picture.width, bytes + u64{y} * bytesPerRow,
                u64{picture.width} * 4);
  }
  // Swapping red and blue lets the same expected colours serve both formats.
  if (texture.GetFormat() == wgpu::TextureFormat::BGRA8Unorm) {
    for (Color& color : picture.pixels) std::swap(color.r, color.b);
  }
  return picture;
}

void Show(const Picture& picture, const std::string& name) {
  const char* folder = std::getenv("OXBARROW_TEST_PICTURES");
  if (folder == nullptr) return;
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = picture.width;
  image.height = picture.height;
  image.format = PNG_FORMAT_RGB;
  std::vector<u8> bytes;
  // Alpha is left out, so a transparent pixel still shows its colour in the file.
  for (const Color& color : picture.pixels) bytes.insert(bytes.end(), {color.r, color.g, color.b});
  // A row stride of 0 tells libpng that the rows follow each other without gaps.
  png_image_write_to_file(&image, (std::string(folder) + "/" + name + ".png").c_str(), 0,
                          bytes.data(), 0, nullptr);
}

}  // namespace test
