// The readings of a remote's sensor as a table, for players who want to look into theirs.
#include <SDL3/SDL_timer.h>

#include <cstdio>
#include <fstream>
#include <iostream>

#include "config/config_places.h"
#include "config/user_config.h"
#include "input/wii_remote_device.h"

namespace WiiRemoteInput {
namespace {

std::ofstream OpenTrace() {
  const std::filesystem::path path =
      RuntimeConfigFile::ApplicationDataDirectory() / "wii_accel_trace.csv";
  std::ofstream file(path);
  std::cerr << "[runtime-config] Wii Remote accelerometer trace: "
            << (file ? "" : "could not open ") << RuntimeConfigFile::PathToUtf8(path) << std::endl;
  if (file) file << "ms,port,hold,raw_x,raw_y,raw_z,ok,kpad_x,kpad_y,kpad_z\n";
  return file;
}

}  // namespace

// The table opens with the first sample that arrives while the setting is on, so a run without it
// creates no file. The static is set up once: a failed open is reported once and not tried again.
void TraceSample(const TracedSample& sample) {
  if (!RuntimeConfigFile::Get().wii_accel_trace.Value()) return;
  static std::ofstream s_file = OpenTrace();
  if (!s_file) return;
  // Two commas leave three empty cells when there is no raw reading, so the columns after them
  // stay under their headings.
  char raw[64] = ",,";
  if (sample.raw) {
    std::snprintf(raw, sizeof(raw), "%.4f,%.4f,%.4f", sample.raw->x, sample.raw->y, sample.raw->z);
  }
  char line[192];
  std::snprintf(line, sizeof(line), "%llu,%u,%04x,%s,%d,%.4f,%.4f,%.4f\n",
                static_cast<unsigned long long>(SDL_GetTicks()), sample.port + 1, sample.hold, raw,
                sample.isFresh, sample.acc[0], sample.acc[1], sample.acc[2]);
  // Flushed with each row, so that what was traced survives a crash or a kill of the program.
  s_file << line << std::flush;
}

}  // namespace WiiRemoteInput
