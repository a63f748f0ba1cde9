/*
 * Encodes a frame's passes an additional time for an in-between picture. If the first pass
 * continues earlier contents, colour and depth are copied aside first and copied back afterwards;
 * if it clears, nothing is saved, since encoding it again clears again. The kept textures are
 * reused until the target's size or sample count changes.
 */
#include "ochre/pass/replay.h"

#include "ochre/device/device.h"
#include "ochre/pass/encoding.h"

namespace ochre::gfx {
namespace {

// What the frame buffer held when the frame began. Encoding thread.
struct KeptTarget {
  webgpu::TextureWithSampler color;
  webgpu::TextureWithSampler depth;
};
KeptTarget& g_kept = *new KeptTarget;  // never destroyed: the GPU library may be gone

bool Fits(const webgpu::TextureWithSampler& kept, const wgpu::Texture& texture) {
  return kept.texture && kept.texture.GetWidth() == texture.GetWidth() &&
         kept.texture.GetHeight() == texture.GetHeight() &&
         kept.texture.GetSampleCount() == texture.GetSampleCount();
}

void MakeRoomFor(const PassTarget& target) {
  // Testing the colour is enough, because the depth texture is replaced together with it at the
  // same size and sample count.
  if (Fits(g_kept.color, target.colorTexture)) return;
  g_kept.color =
      webgpu::create_render_texture(target.size.width, target.size.height, target.samples > 1);
  g_kept.depth = webgpu::create_depth_texture(target.size, target.samples);
}

// Copies the whole surface, so both textures must agree in size and sample count, which
// MakeRoomFor sees to.
void Copy(const wgpu::CommandEncoder& encoder, const wgpu::Texture& source,
          const wgpu::Texture& destination) {
  wgpu::TexelCopyTextureInfo from, to;
  from.texture = source;
  to.texture = destination;
  const wgpu::Extent3D size{source.GetWidth(), source.GetHeight(), 1};
  encoder.CopyTextureToTexture(&from, &to, &size);
}

}  // namespace

void encode_passes_between(const wgpu::CommandEncoder& encoder, std::vector<RenderPass>& passes,
                           u32 sample) {
  if (passes.empty()) return;
  const PassTarget& target = passes.front().target;
  const bool continues = !passes.front().clear;
  if (continues) {
    MakeRoomFor(target);
    Copy(encoder, target.colorTexture, g_kept.color.texture);
    Copy(encoder, target.depthTexture, g_kept.depth.texture);
  }
  // The same encoder takes the saving, the passes and the restoring, so the GPU carries them out
  // in this order.
  encode_passes(encoder, passes, sample);
  if (continues) {
    Copy(encoder, g_kept.color.texture, target.colorTexture);
    Copy(encoder, g_kept.depth.texture, target.depthTexture);
  }
}

void forget_kept_targets() { g_kept = {}; }

}  // namespace ochre::gfx
