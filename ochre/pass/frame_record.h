// A frame as it is recorded: render passes with their commands. For the core's own files.
//
// Passes refer to their targets, so a resize may replace the renderer's while they wait to be
// encoded.
#pragma once

#include <optional>
#include <variant>
#include <vector>

#include "ochre/core/geometry.h"
#include "ochre/pass/depth_peek.h"
#include "ochre/pass/recording.h"
#include "ochre/pipeline/draw_data.h"
#include "ochre/pipeline/efb_clear.h"
#include "ochre/texture/pass_preparation.h"

namespace ochre::gfx {

struct PassTarget {
  wgpu::Texture colorTexture;
  wgpu::TextureView colorView;
  wgpu::Texture resolvedTexture;  // one sample; the colour texture itself without MSAA
  wgpu::TextureView resolvedView;
  wgpu::Texture depthTexture;
  wgpu::TextureView depthView;
  Size size;
  u32 samples = 1;
  bool offscreen = false;
};

// What closes a pass: part of its target goes into a texture.
struct ClosingCopy {
  enum class Kind { kDirect, kBlit, kConvert };
  Kind kind = Kind::kDirect;
  TexturePtr target;
  ClipRect rect;  // direct copies
  u32 format = 0;
  Range uniform;  // the others: a UVTransform
  bool linear = false;
  bool opaque = false;
};

using Command = std::variant<webgpu::Viewport, ClipRect, gx::DrawData, clear::DrawData>;

struct RenderPass {
  PassTarget target;
  bool clear = false;  // to black, far away; else continues what is there
  bool persistent = false;
  std::vector<PassPreparation> preparations;
  std::vector<Command> commands;
  std::optional<ClosingCopy> copy;
  // Set where the frame's depth can be peeked at: after its last draws, before the clear.
  std::optional<depth_peek::FrameMapping> depthMapping;
};

// ---- The open frame: the GPU mutex ----

void open_frame_pass(bool clear, const webgpu::Viewport& viewport,
                     const ClipRect& scissor);  // on the EFB
void reopen_pass();  // continues the last pass's target after its batch was submitted
std::vector<RenderPass> take_passes();
bool pass_open();
void forget_pass_targets();

}  // namespace ochre::gfx
