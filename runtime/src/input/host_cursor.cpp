/*
 * Answers questions about the mouse cursor through SDL, behind a pointer that tests can swap.
 * Catch notes the window and the cursor's place, and Release uses both to undo it, so the two
 * calls belong in pairs.
 */
#include "input/host_cursor.h"

#include <SDL3/SDL_mouse.h>
#include <SDL3/SDL_video.h>

namespace {

class SystemCursor final : public HostCursor {
 public:
  std::optional<Size> WindowSize(u32 window) override {
    int width = 0, height = 0;
    if (!SDL_GetWindowSize(SDL_GetWindowFromID(window), &width, &height)) return std::nullopt;
    // An empty size counts as no window, so callers may divide by what they get.
    if (width <= 0 || height <= 0) return std::nullopt;
    return Size{static_cast<f32>(width), static_cast<f32>(height)};
  }

  std::optional<Place> PlaceIn(u32 window) override {
    SDL_Window* over = SDL_GetMouseFocus();
    if (!over || over != SDL_GetWindowFromID(window)) return std::nullopt;
    Place place{};
    SDL_GetMouseState(&place.x, &place.y);
    return place;
  }

  bool Catch(u32 window) override {
    // Asked before relative mode starts; empty when the cursor is outside this window, and Release
    // then moves nothing.
    before_ = PlaceIn(window);
    caughtIn_ = window;
    return SDL_SetWindowRelativeMouseMode(SDL_GetWindowFromID(window), true);
  }

  void Release() override {
    SDL_Window* window = SDL_GetWindowFromID(caughtIn_);
    if (!window) return;
    if (before_) SDL_WarpMouseInWindow(window, before_->x, before_->y);
    SDL_SetWindowRelativeMouseMode(window, false);
  }

 private:
  u32 caughtIn_ = 0;
  std::optional<Place> before_;
};

SystemCursor g_systemCursor;
HostCursor* g_cursor = &g_systemCursor;

}  // namespace

HostCursor& Cursor() { return *g_cursor; }
// The pointer is borrowed: a replacement must live until it is replaced itself.
void ReplaceCursor(HostCursor* cursor) { g_cursor = cursor ? cursor : &g_systemCursor; }
