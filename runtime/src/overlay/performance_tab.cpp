/*
 * Fills the Performance tab from a table that ties each label and tooltip to a member of the user
 * configuration. One loop draws the table, then a separate experimental switch and a plain note
 * follow. The rows only name their setting; for the texture decoding switches and the experimental
 * one, FollowPictureSettings passes a change on to the renderer.
 */
#include "overlay/options_panel.h"
#include "overlay/rows.h"

namespace settings_overlay {
namespace {

// Rows appear in this order. Pointers to members let the table be built at compile time, without
// the configuration object, which is needed only when a row is drawn. Another switch needs no more
// than an entry here. A tooltip that promises an immediate effect has to agree with how the
// setting is followed elsewhere.
constexpr Switch kSwitches[] = {
    {"Dedicated GPU thread", &RuntimeUserConfig::gpu_thread,
     "The emulated GPU runs on its own core, in parallel with the game."},
    {"Overlapped frame encoding", &RuntimeUserConfig::overlap_encode,
     "Prepares the previous frame for the graphics card without holding up the next one."},
    {"Batch draws", &RuntimeUserConfig::lazy_end_drain,
     "Processes consecutive primitives together instead of one by one."},
    {"Ochre decoder on its own thread (experimental)", &RuntimeUserConfig::ochre_decode_thread,
     "Splits interpreting the Wii's commands and translating them for the graphics card across "
     "two threads. Spreads the GX thread load on CPUs with 4 or more cores."},
    {"Single-frame present queue (less latency)", &RuntimeUserConfig::present_queue_limit,
     "Limits the DirectX 12 swap chain queue to one frame: the image shown is the last one "
     "finished, not one from two or three frames ago."},
    {"Present each frame as soon as it is ready (less latency)",
     &RuntimeUserConfig::present_on_copy,
     "Does not wait for the next retrace to show a finished frame."},
    {"Decode textures on several cores", &RuntimeUserConfig::parallel_texture_decode,
     "Spreads large textures that are enlarged (Video > Texture upscaling) over several cores; "
     "same result. Applies immediately."},
    {"Decode compressed textures on the GPU", &RuntimeUserConfig::gpu_texture_decode,
     "Uploads CMPR textures as-is (8 times less data) and the graphics card decodes them with the "
     "Wii's exact formula; identical result. Affects new textures."},
    {"Fast disc reads", &RuntimeUserConfig::fast_disc_reads,
     "Delivers disc reads almost instantly instead of simulating the Wii drive's speed. Avoids "
     "dips while loading rooms. Applies immediately."},
    {"Read the disc on its own thread", &RuntimeUserConfig::async_disc_reads,
     "Reads and decrypts the disc image in parallel with the game, like the Wii drive, and hands "
     "the data over when done. Takes disc reads off the game thread while loading areas. Applies "
     "immediately."},
};

}  // namespace

void DrawPerformanceTab() {
  for (const Switch& row : kSwitches) Draw(row);
  ImGui::Separator();
  // Kept out of the table so that the separator stands above it. It is built anew in each pass,
  // and members of Switch that are not named here keep their defaults.
  Draw(Switch{.label = "Experimental: do not wait for new shaders",
              .setting = &RuntimeUserConfig::skip_unready_pipelines,
              .tooltip = "When something uses a shader that is not compiled yet, wait at most 4 ms "
                         "per frame and skip what is not ready until it finishes (a fraction of a "
                         "second, first time only). Avoids the big first-time stutters. Applies "
                         "immediately."});
  // Text only: it neither reads nor sets a limit, so it has to be changed by hand if the rate
  // does.
  Note("Frame limit: 60 FPS (the game logic runs at 60 Hz).");
}

}  // namespace settings_overlay
