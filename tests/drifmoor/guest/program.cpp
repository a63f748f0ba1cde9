/*
 * Runs one part of the game, looked up by name in a table. Start calls LoadOtherCode before any
 * part, since that overwrites nearly all of main memory and would destroy what a part had stored.
 */
#include "program.h"

#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "console.h"
#include "controllers.h"
#include "disc.h"
#include "endings.h"
#include "files.h"
#include "graphics.h"
#include "other_code.h"
#include "own_system.h"
#include "sound.h"
#include "tasks.h"
#include "video.h"
#include "workers.h"

namespace {

void Play(CpuContext*) {
  // Comes first, because the later steps start threads and callbacks that rely on the r13 set
  // here.
  StartOwnSystem();
  StartVideo();
  StartTone();
  AskAboutConsole();
  AskForControllers();
  RunWorkers();
  RunTasks();
  ShowPictures();
  WorkWithoutRest();
  CountRetraces();
  KeepProgress();
  ReadDisc();
  EndWithStatus(0);
}

struct Part {
  std::string_view name;
  void (*run)(CpuContext*);
};

constexpr Part kParts[] = {
    {"play", Play},
    {"fatal screen", FatalScreen},
    {"halt", Halt},
    {"panic", Panic},
    {"reset", Reset},
    {"exit 0", [](CpuContext*) { EndWithStatus(0); }},
    {"exit 3", [](CpuContext*) { EndWithStatus(3); }},
    {"graphics function without a host function", CallMissingGraphics},
    {"damaged file", [](CpuContext*) { UnpackDamage(); }},
};

void Start(CpuContext* context) {
  LoadOtherCode();
  const char* wanted = std::getenv("OXBARROW_TEST_PART");
  for (const Part& part : kParts) {
    if (part.name == (wanted ? wanted : "play")) return part.run(context);
  }
  // Only reached when a name was given, as "play" is in the table; so wanted is not null here.
  std::fprintf(stderr, "[drifmoor] there is no part \"%s\"\n", wanted);
}

const GuestFunction kStart(0x80006320, "start", Start);

}  // namespace
