// Guest memory, settings and a cursor for tests of the input room, and events as a window sends
// them.
#pragma once

#include <SDL3/SDL_events.h>

#include <string>

#include "cpu_context.h"
#include "input/host_cursor.h"

inline constexpr u32 kWindow = 7;
inline constexpr u32 kRetraceWord = 0x8067E754;

// A cursor in a window of 640 x 480.
class TestCursor final : public HostCursor {
 public:
  std::optional<Size> WindowSize(u32) override { return Size{640, 480}; }
  std::optional<Place> PlaceIn(u32) override { return place; }
  bool Catch(u32) override { return caught = true; }
  void Release() override { caught = false; }

  std::optional<Place> place;
  bool caught = false;
};
extern TestCursor g_testCursor;

// What the room said while it read its settings.
extern std::string g_saidWhileLoading;

void SendFocus(bool focused);
void SendKey(SDL_Scancode key, bool down, bool repeat = false);
void SendButton(u8 button, bool down);
void SendMotion(f32 x, f32 y, f32 dx = 0, f32 dy = 0);

// A new retrace passes.
void NextRetrace();

// Calls a hook with r3 to r5.
struct HookAnswer {
  bool answered;
  s32 result;  // r3
};
HookAnswer Call(bool (*hook)(CpuContext*), u32 r3, u32 r4 = 0, u32 r5 = 0);
