/*
 * Draws the frame's picture, fitted into the surface, and then the overlay into an offscreen image
 * of the surface's size. request_image collects source, size and letterbox; compose records the
 * pass from that request and returns an image out of a reused set. The reference count tells
 * whether an image is free, so whoever still needs one must hold its shared_ptr. The last
 * letterbox stays readable through present_viewport_fraction.
 */
#include <algorithm>
#include <mutex>

#include "ochre/present/presentation.h"
#include "ochre/window/window.h"

namespace ochre::present {
namespace {

// Encoding thread only. A few images circulate: one shown, some queued, one being composed.
std::vector<std::shared_ptr<PresentationImage>> g_images;

struct LastViewport {
  std::mutex mutex;
  f32 rect[4] = {};  // under mutex
  bool known = false;
};
LastViewport g_lastViewport;

std::shared_ptr<PresentationImage> FreeImage(gfx::Size size) {
  // After a resize the old images leave the list at once; one that is still held elsewhere lives
  // until its holder lets go.
  std::erase_if(g_images, [size](const auto& image) {
    return image->texture.size.width != size.width || image->texture.size.height != size.height;
  });
  for (const auto& image : g_images) {
    // A count of 1 means that only g_images holds it. The returned copy raises it to 2, which
    // keeps the image from being handed out again until the caller drops it.
    if (image.use_count() == 1) return image;
  }
  auto image = std::make_shared<PresentationImage>();
  image->texture = webgpu::create_render_texture(size.width, size.height, false);
  image->copyBindGroup = webgpu::create_copy_bind_group(image->texture);
  return g_images.emplace_back(std::move(image));
}

webgpu::Viewport LetterboxOf(gfx::Size surface, const wgpu::Extent3D& source) {
  f32 aspect = 0;
  // A ratio given by the window wins over the proportions of the source.
  if (window::get_present_aspect_ratio(aspect)) {
    return webgpu::calculate_present_viewport_for_aspect(surface.width, surface.height, aspect);
  }
  return webgpu::calculate_present_viewport(surface.width, surface.height, source.width,
                                            source.height);
}

// Stores fractions of the surface: a box 1440 wide at left 240 on 1920x1080 gives 0.75 and 0.125.
// Neither side may be zero, which request_image checks first.
void RememberViewport(const webgpu::Viewport& viewport, gfx::Size surface) {
  const f32 width = static_cast<f32>(surface.width);
  const f32 height = static_cast<f32>(surface.height);
  const std::lock_guard lock(g_lastViewport.mutex);
  g_lastViewport.rect[0] = viewport.left / width;
  g_lastViewport.rect[1] = viewport.top / height;
  g_lastViewport.rect[2] = viewport.width / width;
  g_lastViewport.rect[3] = viewport.height / height;
  g_lastViewport.known = true;
}

}  // namespace

ImageRequest request_image() {
  const wgpu::SurfaceConfiguration& configuration = webgpu::g_graphicsConfig.surfaceConfiguration;
  ImageRequest request;
  request.source = webgpu::current_present_source();
  request.surface = {configuration.width, configuration.height};
  // Without an area there is nothing to divide by or draw into; compose returns null for such a
  // request.
  if (request.surface.width == 0 || request.surface.height == 0) return request;
  request.letterbox = LetterboxOf(request.surface, request.source.size);
  RememberViewport(request.letterbox, request.surface);
  return request;
}

std::shared_ptr<PresentationImage> compose(const wgpu::CommandEncoder& encoder,
                                           const ImageRequest& request) {
  if (request.surface.width == 0 || request.surface.height == 0) return nullptr;
  std::shared_ptr<PresentationImage> image = FreeImage(request.surface);
  wgpu::RenderPassColorAttachment color;
  color.view = image->texture.view;
  // The clear also paints the black bars around the letterbox, which the copy below does not
  // touch.
  color.loadOp = wgpu::LoadOp::Clear;
  color.storeOp = wgpu::StoreOp::Store;
  color.clearValue = {0, 0, 0, 1};
  wgpu::RenderPassDescriptor descriptor;
  descriptor.label = "Composition pass";
  descriptor.colorAttachmentCount = 1;
  descriptor.colorAttachments = &color;
  const wgpu::RenderPassEncoder pass = encoder.BeginRenderPass(&descriptor);
  const webgpu::Viewport& box = request.letterbox;
  // Without a source, or with an empty box, the image is still made: black under the overlay.
  if (request.source.bindGroup && box.width > 0 && box.height > 0) {
    pass.SetPipeline(webgpu::g_CopyPipeline);
    pass.SetBindGroup(0, request.source.bindGroup);
    pass.SetViewport(box.left, box.top, box.width, box.height, 0, 1);
    pass.Draw(3);
  }
  // After the copy in the same pass, so that it lies on top; it is given the whole surface, not
  // the letterbox.
  if (request.overlay) imgui::render(*request.overlay, pass, request.surface);
  pass.End();
  return image;
}

// False, with four zeros, until request_image has met a surface with an area.
bool present_viewport_fraction(f32 (&rect)[4]) {
  const std::lock_guard lock(g_lastViewport.mutex);
  std::copy_n(g_lastViewport.rect, 4, rect);
  return g_lastViewport.known;
}

// Drops the list's references only; an image still held elsewhere outlives this call.
void release_images() { g_images.clear(); }

}  // namespace ochre::present
