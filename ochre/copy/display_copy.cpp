// Copies to the screen. The picture never reaches guest memory: each address keeps a texture, and
// the one that the video hardware is told to show becomes the window's picture.
#include "ochre/copy/display_copy.h"

#include <algorithm>
#include <future>
#include <unordered_map>

#include "gx/gx_copy.h"
#include "ochre/copy/copy_request.h"
#include "ochre/core/config.h"
#include "ochre/core/gpu_mutex.h"
#include "ochre/device/device.h"
#include "ochre/device/made_aside.h"
#include "ochre/pass/viewport_mapping.h"
#include "ochre/state/gx_state.h"
#include "ochre/texture/texture_factory.h"

namespace ochre::gx {
namespace {

struct CopyTarget {
  gfx::TexturePtr texture;
  wgpu::BindGroup bindGroup;  // for the copy pipeline

  bool HasSize(gfx::Size size) const {
    return texture != nullptr && gfx::Size{texture->width, texture->height} == size;
  }
};

// The framebuffer copy that is shown.
struct DisplayCopySource {
  CopyTarget target;
  std::shared_future<CopyTarget> next;  // of another size
};
// Never destroyed: the GPU library may be gone when the process ends.
DisplayCopySource& g_shown = *new DisplayCopySource;

// By address of the copy. Games use two or three, so entries stay.
std::unordered_map<const void*, DisplayCopySource>& TrackedDisplayCopies() {
  static auto& copies = *new std::unordered_map<const void*, DisplayCopySource>;
  return copies;
}

// Shows g_shown from now on.
void ShowCopy() {
  const auto& [texture, bindGroup] = g_shown.target;
  if (texture == nullptr) return;
  webgpu::set_present_source_override(bindGroup, texture->texture,
                                      {texture->width, texture->height, texture->depth},
                                      texture->format);
}

CopyTarget MakeTarget(gfx::Size size, const wgpu::Sampler& sampler) {
  const gfx::TexturePtr texture =
      gfx::new_render_texture(size.width, size.height, GX_TF_RGBA8, "Display Copy");
  return {texture, webgpu::create_copy_bind_group(texture->view, sampler)};
}

// Sees to it that g_shown has a texture, and soon one of this size.
void FollowSize(gfx::Size size) {
  auto& [target, next] = g_shown;
  if (target.HasSize(size)) return;
  const wgpu::Sampler sampler = webgpu::present_source().sampler;
  if (target.texture == nullptr || !webgpu::draws_in_software()) {
    target = MakeTarget(size, sampler);
    return;
  }
  const auto made =
      webgpu::take_made_aside(next, size, [size, sampler] { return MakeTarget(size, sampler); });
  if (made) target = *made;
}

// `lines`: only the first rows of the source; 0 = all.
void CopyDisplay(bool clear, u32 lines) {
  drain_before_copy();
  const auto [left, top, width, height] = g_gxState.dispCopySrc;
  gfx::ResolveRequest request;
  request.rect = map_logical_scissor({static_cast<s32>(left), static_cast<s32>(top),
                                      static_cast<s32>(width), static_cast<s32>(height)});
  const u32 sourceHeight = std::max(height, 1u);
  const u32 rows = lines == 0 ? sourceHeight : std::min(lines, sourceHeight);

  const u32 copyWidth =
      std::max(g_gxState.dispCopyWidth != 0 ? g_gxState.dispCopyWidth : width, 1u);
  const u64 copyHeight = g_gxState.dispCopyHeight != 0 ? g_gxState.dispCopyHeight : sourceHeight;
  const gfx::Size size = current_render_scale().Apply(
      copyWidth, static_cast<u32>(std::max(copyHeight * rows / sourceHeight, u64{1})));

  FollowSize(size);
  request.target = g_shown.target.texture;
  fill_clear(request, clear);
  std::array<u32, 3> taps = vertical_filter_taps();
  if (g_config.disableCopyFilter) taps = {0, taps[0] + taps[1] + taps[2], 0};
  request.taps = taps;
  const f32 rectHeight = static_cast<f32>(request.rect.height);
  if (rows < sourceHeight) {
    request.source = {static_cast<f32>(request.rect.x), static_cast<f32>(request.rect.y),
                      static_cast<f32>(request.rect.width),
                      rectHeight * static_cast<f32>(rows) / static_cast<f32>(sourceHeight)};
  }
  request.rowStride = rectHeight / static_cast<f32>(sourceHeight);
  request.clampTop = g_gxState.copyClamp & 1;
  request.clampBottom = g_gxState.copyClamp & 2;
  gfx::resolve_pass(request);
  ShowCopy();
}

}  // namespace

void clear_display_copy_cache() {
  g_shown = {};
  TrackedDisplayCopies().clear();
}

}  // namespace ochre::gx

using ochre::gx::g_gxState;

void GXCopyDisp(void*, bool clear) { ochre::gx::CopyDisplay(clear, 0); }

void GXCopyDispTracked(void* destination, bool clear, u32 lines) {
  ochre::gx::DisplayCopySource& tracked = ochre::gx::TrackedDisplayCopies()[destination];
  ochre::gx::g_shown = tracked;
  ochre::gx::CopyDisplay(clear, lines);
  tracked = ochre::gx::g_shown;
}

void GXCopyDispTrackedWithParams(void* destination, bool clear, u32 lines, u16 left, u16 top,
                                 u16 width, u16 height, u16 copyWidth, u16 copyHeight) {
  g_gxState.dispCopySrc = {left, top, width, height};
  g_gxState.dispCopyWidth = copyWidth;
  g_gxState.dispCopyHeight = copyHeight;
  GXCopyDispTracked(destination, clear, lines);
}

bool GXSelectTrackedDisplayCopy(const void* destination) {
  const ochre::RendererLock lock(ochre::renderer_gpu_mutex());
  const auto& copies = ochre::gx::TrackedDisplayCopies();
  const auto tracked = copies.find(destination);
  if (tracked == copies.end() || tracked->second.target.texture == nullptr) return false;
  ochre::gx::g_shown = tracked->second;
  ochre::gx::ShowCopy();
  return true;
}
