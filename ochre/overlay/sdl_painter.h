// Draws ImGui's triangles with SDL's renderer, for runs without a GPU.
#pragma once

#include <imgui.h>

struct SDL_Renderer;

namespace ochre::imgui {

// Clears the window, draws and presents. The textures' ids are SDL_Texture pointers.
void PaintWithSdl(SDL_Renderer* renderer, const ImDrawData& data);

}  // namespace ochre::imgui
