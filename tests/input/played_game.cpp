// The real program with the sample game, and a player at its window who catches fireflies.
#include <X11/keysym.h>

#include <thread>

#include "game_state.h"
#include "guest_memory.h"
#include "start/runtime_main.h"
#include "tests/input/player_eyes.h"
#include "tests/support/player_input.h"
#include "tests/support/player_windows.h"
#include "walk.h"

namespace {

// Runs the program's own main loop on the main thread while a detached thread plays the game
// through its window. Play sends keys and mouse movements with PlayerInput, then reads the effect
// straight from the game's state, which it can do because both live in one process. Each result
// goes to stderr through Say. The window is closed even after an exception, as that is what ends
// the program.
constexpr const char* kTitle = "Lantern Garden";

// Holds the keys of one direction each.
class Steering {
 public:
  explicit Steering(PlayerInput& hands) : hands_(hands) {}
  // Lets go of what is still held, also when the wait below runs out of time.
  ~Steering() { Go({}); }
  // Expects a unit vector: (0.6, 0, -0.8) holds W and D, while (0.2, 0, -0.98) holds W alone.
  void Go(Vec way) {
    Set(0, way.z < -0.35f);
    Set(1, way.z > 0.35f);
    Set(2, way.x < -0.35f);
    Set(3, way.x > 0.35f);
  }

 private:
  void Set(int key, bool down) {
    constexpr unsigned long kKeys[] = {XK_w, XK_s, XK_a, XK_d};
    if (down_[key] == down) return;
    down_[key] = down;
    hands_.Key(kKeys[key], down);
  }
  PlayerInput& hands_;
  bool down_[4] = {};
};

void Tap(PlayerInput& hands, unsigned long key) {
  hands.Key(key, true);
  Pause(40);
  hands.Key(key, false);
}

Vec WayToNearestFirefly() {
  Vec best;
  f32 nearest = 1e9f;
  for (u32 i = 0; i < Game::kFireflies; ++i) {
    const Game::Firefly firefly = Game::FireflyAt(i);
    const Vec way = Vec(firefly.position) - Vec(Game::orb);
    if (firefly.hidden > 0 || Length(way) >= nearest) continue;
    nearest = Length(way);
    best = way;
  }
  return best;
}

bool CatchFireflies(PlayerInput& hands) {
  Steering steering(hands);
  // The condition does the playing: each try steers anew, since fireflies and orb may have moved,
  // until the score is 30 or 60 seconds are over.
  return Wait(
      [&] {
        const Vec way = WayToNearestFirefly();
        steering.Go(Unit({way.x, 0, way.z}));
        if (way.y > 0.8f && std::hypot(way.x, way.z) < 1.5f) Tap(hands, XK_Return);
        Pause(10);
        return Game::score >= 30;
      },
      60);
}

void Play() {
  try {
    PlayerInput hands(kTitle, 60);
    hands.Focus(true);
    hands.MoveTo(427, 300);
    // The order matters: the clock is looked at only once the memory that holds the state is
    // there.
    Wait([] { return Memory::Contains(Game::kState, 4) && Game::clock > 0; }, 60);
    Tap(hands, XK_Return);
    Say("a round begins", Wait([] { return Game::phase == Game::kPlaying; }));
    Say("fireflies are caught", CatchFireflies(hands));

    Tap(hands, XK_1);
    Say("1 shows the view from within", Wait([] { return Game::walking == 1; }));
    Pause(300);  // until the mouse is caught
    hands.MoveBy(200, 0);
    Say("the mouse turns it", Wait([] { return Walk::yaw < -0.5f; }));
    Tap(hands, XK_1);
    Say("1 leads back", Wait([] { return Game::walking == 0; }));
    Tap(hands, XK_Escape);
    Say("Escape pauses", Wait([] { return Game::phase == Game::kPaused; }));
  } catch (const std::exception& error) {
    std::fprintf(stderr, "[player] %s\n", error.what());
  }
  CloseWindowTitled(kTitle, 5);
}

}  // namespace

int main(int argc, char** argv) {
  std::thread(Play).detach();  // the program ends with its window
  return RuntimeMain(argc, argv);
}
