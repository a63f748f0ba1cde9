/*
 * Holds a few facts about the open frame in atomics, so that other threads can ask without a lock.
 * While a pass is open the size and sample count are its own; otherwise those of the frame buffer
 * answer. Values are atomic one by one, not as a set.
 */
#include "ochre/core/render_target.h"

#include <atomic>

namespace ochre::gfx {
namespace {

struct Facts {
  std::atomic<u32> frame{0};
  std::atomic<Size> frameBufferSize{};
  std::atomic<u32> frameBufferSamples{1};
  std::atomic<bool> open{false};
  std::atomic<Size> size{};
  std::atomic<u32> samples{1};
  std::atomic<bool> offscreen{false};
};
Facts g_facts;

}  // namespace

u32 current_frame() { return g_facts.frame; }
u32 get_sample_count() { return g_facts.open ? g_facts.samples : g_facts.frameBufferSamples; }
bool has_open_target() { return g_facts.open; }
bool is_offscreen() { return g_facts.offscreen; }
Size get_frame_buffer_size() { return g_facts.frameBufferSize; }
Size get_render_target_size() { return g_facts.open ? g_facts.size : g_facts.frameBufferSize; }

void begin_frame_number(u32 frame) { g_facts.frame = frame; }

void set_frame_buffer(Size size, u32 samples) {
  g_facts.frameBufferSize = size;
  g_facts.frameBufferSamples = samples;
}

void set_open_target(const RenderTarget& target) {
  g_facts.size = target.size;
  g_facts.samples = target.samples;
  g_facts.offscreen = target.offscreen;
  // Last, so a thread that sees the pass open finds its size and samples already in place.
  g_facts.open = true;
}

// Size and samples stay, for a reader that saw the pass open a moment ago.
void clear_open_target() {
  g_facts.open = false;
  g_facts.offscreen = false;
}

}  // namespace ochre::gfx
