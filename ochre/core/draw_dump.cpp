/*
 * Arms a frame by number and collects its lines in a text file. request sets the base path and
 * arms the next frame; while that one is current, write opens the file on demand and appends.
 * finish_frame closes it, then arms the following frame of a burst or disarms. The burst's paths
 * and counters have their own mutex, because requests come from any thread, while the open file
 * belongs to the GPU mutex.
 */
#include "ochre/core/draw_dump.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <memory>
#include <mutex>
#include <utility>

#include "ochre.h"
#include "ochre/core/log.h"
#include "ochre/core/render_target.h"

namespace ochre::gfx::draw_dump {
namespace {

constexpr Module Log{"ochre"};
constexpr u32 kNoFrame = ~0u;

struct Burst {
  std::mutex mutex;
  std::string root;   // under mutex, as the rest
  std::string base;   // of the frame that is armed
  u32 remaining = 0;  // frames after that one
  u32 index = 0;
};
// Never deleted, so it stays usable while static objects are destroyed at exit.
Burst& g_burst = *new Burst;
// Atomic, so that active() needs no lock.
std::atomic<u32> g_armedFrame{kNoFrame};

struct CloseFile {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
// Under the GPU mutex.
struct OpenDump {
  std::unique_ptr<std::FILE, CloseFile> file;
  std::string path;
  u32 draws = 0;
  u32 copies = 0;
};
OpenDump& g_dump = *new OpenDump;

std::string ArmedBase() {
  // Returns a copy, as another thread may replace the base once the lock is gone.
  const std::lock_guard lock(g_burst.mutex);
  return g_burst.base;
}

// Opened by the first line of the frame.
std::FILE* File() {
  if (g_dump.file || !active()) return g_dump.file.get();
  g_dump.path = ArmedBase() + ".draws.txt";
  g_dump.file.reset(std::fopen(g_dump.path.c_str(), "w"));
  if (g_dump.file) std::fprintf(g_dump.file.get(), "frame %u\n", current_frame());
  return g_dump.file.get();
}

// Half a list would mislead.
void Close() {
  if (!g_dump.file) return;
  const bool failed = std::ferror(g_dump.file.get()) != 0;
  // release() gives up ownership first; otherwise CloseFile would close the file a second time.
  if (std::fclose(g_dump.file.release()) != 0 || failed) {
    std::remove(g_dump.path.c_str());
    Log.report(OCHRE_LOG_ERROR, "Failed to write the draws to '{}'", g_dump.path);
  }
}

}  // namespace

void request(std::string base, u32 frames) {
  {
    const std::lock_guard lock(g_burst.mutex);
    g_burst.index = 0;
    // 0 and 1 both mean a single frame. 3 leaves 2 remaining and yields _f0, _f1 and _f2.
    g_burst.remaining = std::max(frames, 1u) - 1;
    g_burst.base = frames < 2 ? base : base + "_f0";
    g_burst.root = std::move(base);
  }
  // Armed after the base is set, so that the frame finds its new path. The current frame may be
  // half recorded, hence the next.
  g_armedFrame = current_frame() + 1;
}

bool active() { return g_armedFrame == current_frame(); }

u32 take_draw_number() { return g_dump.draws++; }
u32 take_copy_number() { return g_dump.copies++; }

void write(std::string_view text) {
  if (std::FILE* file = File()) std::fwrite(text.data(), 1, text.size(), file);
}

std::optional<std::string> finish_frame(u32 frame) {
  const u32 armed = g_armedFrame;
  // Finishing a frame before the armed one leaves the request waiting.
  if (armed == kNoFrame || frame < armed) return std::nullopt;
  if (frame == armed) write(fmt::format("end draws={}\n", g_dump.draws));
  Close();
  g_dump = {};
  const std::lock_guard lock(g_burst.mutex);
  std::string finished = g_burst.base;
  if (frame == armed && g_burst.remaining > 0) {
    --g_burst.remaining;
    g_burst.base = fmt::format("{}_f{}", g_burst.root, ++g_burst.index);
    g_armedFrame = frame + 1;
    return finished;
  }
  // Also reached when the armed frame has been passed over: the rest of the burst is dropped and
  // no path returned.
  g_armedFrame = kNoFrame;
  return frame == armed ? std::optional(std::move(finished)) : std::nullopt;
}

}  // namespace ochre::gfx::draw_dump

void ochre_request_draw_dump(const char* base) {
  ochre::gfx::draw_dump::request(base != nullptr ? base : "draw_dump", 1);
}
void ochre_request_draw_dump_burst(const char* base, u32 frames) {
  ochre::gfx::draw_dump::request(base != nullptr ? base : "draw_dump", frames);
}
bool ochre_draw_dump_active() { return ochre::gfx::draw_dump::active(); }
