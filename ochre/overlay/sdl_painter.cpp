/*
 * Paints a finished ImGui frame with SDL's renderer. PaintWithSdl clears the window to black, has
 * PaintList turn the commands of each list into SDL_RenderGeometryRaw calls, and presents the
 * result. Lists and commands are drawn in their given order, so later ones cover earlier ones.
 */
#include "ochre/overlay/sdl_painter.h"

#include <SDL3/SDL_render.h>

#include <cstddef>
#include <vector>

#include "platform/types.h"

namespace ochre::imgui {
namespace {

void PaintList(SDL_Renderer* renderer, const ImDrawData& data, const ImDrawList& list) {
  // SDL takes colours as floats, ImGui packs them into 32 bits. There is one per vertex at the
  // same index, so VtxOffset fits both arrays.
  std::vector<SDL_FColor> colors;
  colors.reserve(static_cast<size_t>(list.VtxBuffer.Size));
  for (const ImDrawVert& vertex : list.VtxBuffer) {
    const ImVec4 color = ImGui::ColorConvertU32ToFloat4(vertex.col);
    colors.push_back({color.x, color.y, color.z, color.w});
  }
  for (const ImDrawCmd& command : list.CmdBuffer) {
    if (command.UserCallback != nullptr) continue;
    // ClipRect holds two corners, SDL wants a corner and a size: 10, 20, 110, 70 becomes 10, 20,
    // 100, 50 when DisplayPos is 0, 0.
    const SDL_Rect clip{static_cast<int>(command.ClipRect.x - data.DisplayPos.x),
                        static_cast<int>(command.ClipRect.y - data.DisplayPos.y),
                        static_cast<int>(command.ClipRect.z - command.ClipRect.x),
                        static_cast<int>(command.ClipRect.w - command.ClipRect.y)};
    if (clip.w <= 0 || clip.h <= 0) continue;
    SDL_SetRenderClipRect(renderer, &clip);
    const ImDrawVert* vertices = list.VtxBuffer.Data + command.VtxOffset;
    SDL_RenderGeometryRaw(renderer, static_cast<SDL_Texture*>(command.GetTexID()), &vertices->pos.x,
                          sizeof(ImDrawVert), colors.data() + command.VtxOffset, sizeof(SDL_FColor),
                          &vertices->uv.x, sizeof(ImDrawVert),
                          list.VtxBuffer.Size - static_cast<int>(command.VtxOffset),
                          list.IdxBuffer.Data + command.IdxOffset,
                          static_cast<int>(command.ElemCount), sizeof(ImDrawIdx));
  }
}

}  // namespace

void PaintWithSdl(SDL_Renderer* renderer, const ImDrawData& data) {
  // The clip of the last command painted is still set from the call before.
  SDL_SetRenderClipRect(renderer, nullptr);
  SDL_SetRenderDrawColor(renderer, 0, 0, 0, 255);
  SDL_RenderClear(renderer);
  for (const ImDrawList* list : data.CmdLists) PaintList(renderer, data, *list);
  SDL_RenderPresent(renderer);
}

}  // namespace ochre::imgui
