// A player's hands: keys, buttons and movements that the display server can't tell from real ones.
#pragma once

#include <string>

struct _XDisplay;

class PlayerInput {
 public:
  // Waits for the window with this in its title. Throws std::runtime_error when none comes.
  PlayerInput(const std::string& title, int seconds);
  ~PlayerInput();
  PlayerInput(const PlayerInput&) = delete;
  PlayerInput& operator=(const PlayerInput&) = delete;

  // No window manager does it on a display of a test.
  void Focus(bool focused);
  // As if minimised, and back.
  void Show(bool shown);

  // Each has reached the server when it returns. Keys are X11 keysyms, buttons X11's (1 left, 3
  // right).
  void Key(unsigned long key, bool down);
  void Button(unsigned button, bool down);
  void MoveTo(int x, int y);  // in the window
  void MoveBy(int dx, int dy);

 private:
  _XDisplay* display_;
  unsigned long window_ = 0;
};
