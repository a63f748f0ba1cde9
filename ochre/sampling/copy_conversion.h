// The passes that turn a copied part of the framebuffer into what the copy's format means.
//
// Intensity formats take a luma, channel formats pick channels, depth formats the console's 24-bit
// depth. Every pass draws one full-target triangle and fills each channel that the packing into
// guest memory reads (guest_encoding.h). The vertical filter of the console's copy is part of them.
//
// Objects are named at renderer start and constant until its end; passes run on the encoding
// thread.
#pragma once

#include <array>

#include <webgpu/webgpu_cpp.h>

#include "gx/gx_enums.h"
#include "ochre/core/geometry.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gfx::tex_copy_conv {

// The uniform of a pass. The default copies the whole source unfiltered.
struct UVTransform {
  std::array<f32, 2> offset{0, 0};  // source coordinate = target coordinate * scale + offset
  std::array<f32, 2> scale{1, 1};
  // Weights of the previous, current and next row in 1/64; the last switches the filter on.
  std::array<f32, 4> copyFilter{0, 64, 0, 0};
  // Opaque alpha; source rows between two taps; first and last row that may be read, as fractions
  // of the source's height.
  std::array<f32, 4> flags{0, 1, 0, 1};
};
static_assert(sizeof(UVTransform) == 48);

struct ConvRequest {
  GXTexFmt format;           // of the copy
  wgpu::TextureView source;  // colour, or single-sample depth for depth formats
  Range uniform;             // a UVTransform in g_uniformBuffer
  TexturePtr target;
  bool linear = false;
  bool opaque = false;  // the passes read this from the uniform
};

void initialize();
void prepare();  // any thread: compiles every pass, which its first use would do otherwise
void shutdown();

// For formats that need a conversion (copy_formats.h).
void run(const wgpu::CommandEncoder& encoder, const ConvRequest& request);
// Resamples and filters only; the target is RGBA8 or BGRA8.
void blit(const wgpu::CommandEncoder& encoder, const ConvRequest& request);

}  // namespace ochre::gfx::tex_copy_conv
