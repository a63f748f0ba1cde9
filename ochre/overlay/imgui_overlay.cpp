/*
 * Runs Dear ImGui over the game: feeds it events, opens and seals its frames, and owns its
 * textures. The order is create_context, initialize, then new_frame and render_frame_data for each
 * frame, and shutdown at the end. initialize settles how to draw. With an SDL renderer,
 * render_frame_data paints at once and returns null; without one it copies the draw lists into a
 * FrameDrawData, which render later hands to the WebGPU painter. The same choice decides what a
 * texture id points to, an SDL_Texture or a PaintedTexture.
 */
#include "ochre/overlay/imgui_overlay.h"

#include <SDL3/SDL_render.h>
#include <imgui.h>

#include <cmath>
#include <filesystem>
#include <string>
#include <vector>

#include "ochre/core/config.h"
#include "ochre/overlay/frame_triangles.h"
#include "ochre/overlay/sdl_painter.h"
#include "ochre/overlay/sdl_platform.h"
#include "ochre/overlay/webgpu_painter.h"
#include "ochre/window/window.h"

namespace ochre::imgui {
namespace {

// Main thread, except the painter's Paint.
struct OverlayState {
  // ImGui keeps only a pointer to this text, so it must not change while the context lives.
  std::string log;
  f32 scale = 0;  // display scale of the last frame; 0: none yet
  bool frameOpen = false;
  std::unique_ptr<WebGpuPainter> painter;  // null with SDL's renderer
  std::shared_ptr<PaintedTexture> font;
  // Own the textures whose plain pointers ImGui uses as ids.
  std::vector<std::shared_ptr<PaintedTexture>> textures;
  std::vector<SDL_Texture*> sdlTextures;
};
OverlayState g_overlay;

bool HasContext() { return ImGui::GetCurrentContext() != nullptr; }

void* CreateSdlTexture(u32 width, u32 height, const u8* pixels) {
  SDL_Texture* texture = SDL_CreateTexture(window::get_sdl_renderer(), SDL_PIXELFORMAT_RGBA32,
                                           SDL_TEXTUREACCESS_STATIC, static_cast<int>(width),
                                           static_cast<int>(height));
  if (texture == nullptr) return nullptr;
  // Rows are 4 bytes per pixel without padding: 256 bytes for a width of 64.
  SDL_UpdateTexture(texture, nullptr, pixels, static_cast<int>(4 * width));
  SDL_SetTextureBlendMode(texture, SDL_BLENDMODE_BLEND);
  SDL_SetTextureScaleMode(texture, SDL_SCALEMODE_LINEAR);
  g_overlay.sdlTextures.push_back(texture);
  return texture;
}

void CreateFontTexture() {
  u8* pixels = nullptr;
  int width = 0;
  int height = 0;
  ImFontAtlas& atlas = *ImGui::GetIO().Fonts;
  atlas.GetTexDataAsRGBA32(&pixels, &width, &height);
  if (!g_overlay.painter) {
    atlas.SetTexID(CreateSdlTexture(static_cast<u32>(width), static_cast<u32>(height), pixels));
    return;
  }
  // This drops only our share of the former font texture. A copied frame that is still to be
  // encoded holds its own.
  g_overlay.font =
      std::make_shared<PaintedTexture>(static_cast<u32>(width), static_cast<u32>(height), pixels);
  atlas.SetTexID(g_overlay.font.get());
}

// The host builds other fonts for another display scale.
void KeepFontTexture(f32 displayScale) {
  // The first frame is no rescale, as the stored scale is still 0; a missing texture is found by
  // the tests below. A step from 1 to 2 is one.
  const bool rescaled = displayScale != g_overlay.scale && g_overlay.scale > 0;
  g_overlay.scale = displayScale;
  const ImFontAtlas& atlas = *ImGui::GetIO().Fonts;
  if (rescaled || !atlas.IsBuilt() || atlas.TexID == nullptr) CreateFontTexture();
}

std::shared_ptr<const FrameDrawData> CopyDrawData(const ImDrawData& source) {
  auto data = std::make_shared<FrameDrawData>();
  data->origin = source.DisplayPos;
  data->size = source.DisplaySize;
  data->vertices.reserve(static_cast<size_t>(source.TotalVtxCount));
  // An even number of 16-bit indices makes the upload whole words.
  data->indices.reserve(static_cast<size_t>(source.TotalIdxCount) + 1);
  for (const ImDrawList* list : source.CmdLists) {
    // All lists are joined into one vertex and one index array. The indices are copied unchanged,
    // and the bases of each call make up for it: after 100 vertices and 150 indices, a command
    // with vertex offset 0 and index offset 6 gets baseVertex 100 and firstIndex 156.
    const u32 firstIndex = static_cast<u32>(data->indices.size());
    const u32 firstVertex = static_cast<u32>(data->vertices.size());
    for (const ImDrawCmd& command : list->CmdBuffer) {
      if (command.UserCallback != nullptr || command.ElemCount == 0) continue;
      // The call takes a share of its texture, which therefore lives as long as this copy. The id
      // must belong to a PaintedTexture that a shared pointer owns.
      data->calls.push_back({command.ClipRect,
                             static_cast<PaintedTexture*>(command.GetTexID())->shared_from_this(),
                             command.ElemCount, firstIndex + command.IdxOffset,
                             static_cast<s32>(firstVertex + command.VtxOffset)});
    }
    data->vertices.insert(data->vertices.end(), list->VtxBuffer.begin(), list->VtxBuffer.end());
    data->indices.insert(data->indices.end(), list->IdxBuffer.begin(), list->IdxBuffer.end());
  }
  // 3 indices are 6 bytes, 4 are 8. No call counts the added one, so it is never drawn.
  if (data->indices.size() % 2 != 0) data->indices.push_back(0);
  return data;
}

}  // namespace

void remove_legacy_ini_file(const char* folder) {
  // Without a folder the path would be a plain imgui.ini in the working directory.
  if (folder == nullptr || *folder == '\0') return;
  std::error_code ignored;
  std::filesystem::remove(std::filesystem::path(folder) / "imgui.ini", ignored);
}

void create_context() {
  IMGUI_CHECKVERSION();
  ImGui::CreateContext();
  ImGuiIO& io = ImGui::GetIO();
  io.ConfigFlags |= ImGuiConfigFlags_NavEnableGamepad;
  remove_legacy_ini_file(g_config.configPath);
  remove_legacy_ini_file(g_config.cachePath);
  // The layout is never saved: a window that was dragged off the screen comes back.
  io.IniFilename = nullptr;
  g_overlay.log = std::string(g_config.cachePath) + "/imgui.log";
  io.LogFilename = g_overlay.log.c_str();
  ImGui::LoadIniSettingsFromMemory("");
  io.WantSaveIniSettings = false;
}

void initialize() {
  // The context must exist by now, as StartPlatform writes to ImGui's io.
  StartPlatform(window::get_sdl_window());
  // Lets one list hold more vertices than a 16-bit index can reach, provided that whoever draws
  // adds each command's vertex offset.
  ImGui::GetIO().BackendFlags |= ImGuiBackendFlags_RendererHasVtxOffset;
  if (window::get_sdl_renderer() == nullptr) g_overlay.painter = std::make_unique<WebGpuPainter>();
}

void shutdown() {
  if (HasContext()) {
    StopPlatform();
    ImGui::DestroyContext();
  }
  // These belong to SDL's renderer, so shutdown has to come before the renderer is destroyed.
  while (!g_overlay.sdlTextures.empty()) {
    SDL_DestroyTexture(g_overlay.sdlTextures.back());
    g_overlay.sdlTextures.pop_back();
  }
  g_overlay = {};
}

void process_event(const SDL_Event& event) {
  if (!HasContext()) return;
  // SDL converts an event in place, and this one is const.
  SDL_Event copy = event;
  if (SDL_Renderer* renderer = window::get_sdl_renderer())
    SDL_ConvertEventToRenderCoordinates(renderer, &copy);
  FeedEvent(copy);
}

bool wants_capture_event(const SDL_Event& event) {
  if (!HasContext()) return false;
  // ImGui settles these flags in NewFrame, so an event is judged by the last frame that was begun.
  const ImGuiIO& io = ImGui::GetIO();
  switch (event.type) {
    case SDL_EVENT_KEY_DOWN:
    case SDL_EVENT_KEY_UP:
    case SDL_EVENT_TEXT_INPUT: return io.WantCaptureKeyboard || io.WantTextInput;
    case SDL_EVENT_MOUSE_MOTION:
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP:
    case SDL_EVENT_MOUSE_WHEEL:
    case SDL_EVENT_FINGER_DOWN:
    case SDL_EVENT_FINGER_UP:
    case SDL_EVENT_FINGER_MOTION:
    case SDL_EVENT_FINGER_CANCELED: return io.WantCaptureMouse;
    default: return false;
  }
}

void new_frame(const OchreWindowSize& size) {
  if (!HasContext()) return;
  ImVec2 display(static_cast<f32>(size.width), static_cast<f32>(size.height));
  // Framebuffer pixels per point: 1280 over a width of 640 gives 2. A size of zero gives 1 instead
  // of a division by zero.
  ImVec2 scale(size.width == 0 ? 1 : static_cast<f32>(size.nativeFbWidth) / display.x,
               size.height == 0 ? 1 : static_cast<f32>(size.nativeFbHeight) / display.y);
  if (SDL_Renderer* renderer = window::get_sdl_renderer()) {
    f32 x = 1, y = 1;
    int width = 0, height = 0;
    SDL_GetRenderScale(renderer, &x, &y);
    // A scaled SDL renderer draws in its own units, so the display is measured in those: an output
    // of 1280 by 960 at scale 2 becomes 640 by 480.
    if (x > 0 && y > 0 && (std::abs(x - 1) > 0.0001f || std::abs(y - 1) > 0.0001f) &&
        SDL_GetRenderOutputSize(renderer, &width, &height)) {
      display = {static_cast<f32>(width) / x, static_cast<f32>(height) / y};
      scale = {x, y};
    }
  }
  // NewFrame needs a built font atlas, the elapsed time and the queued input, so these two steps
  // come before it.
  KeepFontTexture(size.scale);
  BeginPlatformFrame();
  ImGuiIO& io = ImGui::GetIO();
  io.DisplaySize = display;
  io.DisplayFramebufferScale = scale;
  ImGui::NewFrame();
  g_overlay.frameOpen = true;
}

bool frame_open() { return g_overlay.frameOpen; }

std::shared_ptr<const FrameDrawData> render_frame_data() {
  if (!g_overlay.frameOpen) return nullptr;
  // Cleared at once, so a second call for the same frame returns null.
  g_overlay.frameOpen = false;
  ImGui::Render();
  if (g_overlay.painter) return CopyDrawData(*ImGui::GetDrawData());
  PaintWithSdl(window::get_sdl_renderer(), *ImGui::GetDrawData());
  return nullptr;
}

void render(const FrameDrawData& data, const wgpu::RenderPassEncoder& pass, gfx::Size target) {
  // Whoever has `data` from render_frame_data also has a painter, since without one that returns
  // null.
  g_overlay.painter->Paint(data, pass, target);
}

void* add_texture(u32 width, u32 height, const u8* pixels) {
  if (!g_overlay.painter) return CreateSdlTexture(width, height, pixels);
  // The vector may move its shared pointers as it grows, but not the textures themselves, so the
  // id stays valid.
  return g_overlay.textures.emplace_back(std::make_shared<PaintedTexture>(width, height, pixels))
      .get();
}

}  // namespace ochre::imgui
