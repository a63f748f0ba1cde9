// Dear ImGui over the game's picture: context, events, frames and textures.
//
// Windows are issued on the main thread between new_frame and the end of the frame. Sealing a frame
// takes a copy of what is to be drawn, so that the next frame can begin while it is encoded.
#pragma once

#include <SDL3/SDL_events.h>
#include <webgpu/webgpu_cpp.h>

#include <memory>

#include "ochre.h"
#include "ochre/core/geometry.h"

namespace ochre::imgui {

// The draw lists of one frame (frame_triangles.h).
struct FrameDrawData;

void create_context();
void initialize();  // after window and device exist
void shutdown();

void process_event(const SDL_Event& event);
// Whether the overlay uses this event, so that the game should not.
bool wants_capture_event(const SDL_Event& event);

void new_frame(const OchreWindowSize& size);
bool frame_open();
// Ends the open frame; null when there is none, or when it was drawn at once (Null back end).
std::shared_ptr<const FrameDrawData> render_frame_data();
// Encoding thread. Fills the target, also when the window has changed its size since.
void render(const FrameDrawData& data, const wgpu::RenderPassEncoder& pass, gfx::Size target);

// An id for ImGui from RGBA8 pixels. Lives until shutdown.
void* add_texture(u32 width, u32 height, const u8* pixels);

void remove_legacy_ini_file(const char* folder);

}  // namespace ochre::imgui
