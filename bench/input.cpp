// What pads cost in a frame when every control of all four has an expression. At most 20
// microseconds may go to the expressions.
#include <benchmark/benchmark.h>

#include <list>

#include "input/pad_bindings.h"
#include "ochre/core/config.h"
#include "ochre/input/input.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/virtual_gamepad.h"

namespace {

// Control names stand in backticks, so the expressions fit into quoted TOML strings without
// escapes.
constexpr const char* kExpressions[] = {"`Button A`", "`Button B` | `Trigger R`",
                                        "`Left Y+` > 0.5 & !`Shoulder L`",
                                        "toggle(`Pad N`) & south"};

// Sets up the whole input system once: writes a configuration, points the code at its folder,
// connects a virtual pad per port and loads the bindings.
class FourPads {
 public:
  FourPads() {
    std::string config = "[controller]\n";
    for (u32 port = 1; port <= kPadPorts; ++port) {
      u32 next = 0;
      for (const char* control :
           {"buttons_a", "buttons_b", "buttons_x", "buttons_y", "buttons_z", "buttons_start",
            "d_pad_up", "d_pad_down", "d_pad_left", "d_pad_right", "triggers_l", "triggers_r",
            "triggers_l_analog", "triggers_r_analog"}) {
        // Expressions are dealt out in turn, starting over for each port: buttons_a gets the
        // first, and the fourteenth control gets 13 % 4 = 1, the second.
        config += "expr_" + std::to_string(port) + "_" + control + " = \"" +
                  kExpressions[next++ % std::size(kExpressions)] + "\"\n";
      }
    }
    WriteFile(home_ / "Oxbarrow/Config.toml", config);
    setenv("XDG_DATA_HOME", home_.Path().c_str(), 1);
    ochre::g_config.configPath = home_.Path().c_str();
    ochre::input::initialize();
    for (u32 port = 0; port < kPadPorts; ++port) {
      // A list keeps earlier pads at their addresses while more are added.
      ochre::input::add_controller(pads_.emplace_back().id());
    }
    // Comes last, when the file, its folder and the pads are all in place.
    InputBindings::Reload();
  }

 private:
  TemporaryFolder home_;
  std::list<VirtualGamepad> pads_;
};

// Built on the first call and shared by both benchmarks. It is never deleted, so the folder and
// pads outlive every run.
void Prepare() { [[maybe_unused]] static const FourPads& s_pads = *new FourPads; }

void ReadPads(benchmark::State& state) {
  Prepare();
  PADStatus status[kPadPorts];
  for (auto _ : state) benchmark::DoNotOptimize(PADRead(status));
}
BENCHMARK(ReadPads)->Unit(benchmark::kMicrosecond);

void ApplyExpressions(benchmark::State& state) {
  Prepare();
  PADStatus status[kPadPorts];
  // One real read fills the status; the loop then times the expressions alone, each round working
  // on the result of the one before.
  PADRead(status);
  for (auto _ : state) {
    InputBindings::Apply(status);
    benchmark::DoNotOptimize(status);
  }
}
BENCHMARK(ApplyExpressions)->Unit(benchmark::kMicrosecond);

}  // namespace
