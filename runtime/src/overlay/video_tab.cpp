/*
 * Draws the video tab from top to bottom with ImGui, one helper for each group of rows. The rows
 * are bound to fields of RuntimeUserConfig through member pointers, so a choice goes to the
 * configuration and no state is kept here between two calls. The notes beneath them ask the
 * renderer for its current figures at each call, which is why what is in use can differ from what
 * is chosen. DrawVideoTab is the sole entry, and the order of its calls is the order on the
 * screen.
 */
#include <fmt/format.h>

#include "gx/gx_render_space.h"
#include "ochre.h"
#include "overlay/appearance.h"
#include "overlay/options_panel.h"
#include "overlay/picture_rows.h"
#include "overlay/picture_settings.h"
#include "overlay/rows.h"

namespace settings_overlay {
namespace {

// Radio buttons that flow like words in a line: each one's width is worked out before it is drawn,
// to decide whether it still fits beside the last one.
void DrawResolutions() {
  Setting<f32>& setting = RuntimeConfigFile::Get().resolution_multiplier;
  Heading("Internal resolution");
  const f32 right = ImGui::GetCursorScreenPos().x + ImGui::GetContentRegionAvail().x;
  for (const Resolution& resolution : kResolutions) {
    // The round mark is as wide as a frame is high; half an em stands between it and the label.
    const f32 width = ImGui::GetFrameHeight() + Em(0.5f) + ImGui::CalcTextSize(resolution.label).x;
    const f32 next = ImGui::GetItemRectMax().x + Em(1.5f);
    // With the last button ending at 500, a gap of 24, a width of 90 and the edge at 600, 524 + 90
    // = 614 doesn't fit and the button starts a new line. The first entry never joins a line,
    // since the item before it is the heading.
    if (&resolution != kResolutions && next + width < right) ImGui::SameLine(0, Em(1.5f));
    // Greys out the sizes that can't go together with the chosen interpolation. The matching
    // EndDisabled has to run for every entry, so it stays outside the click's branch.
    ImGui::BeginDisabled(!SizeFitsInterpolation(resolution.multiplier));
    // Compares addresses, not multipliers: a button is lit only when CurrentResolution points at
    // this very entry of kResolutions.
    if (ImGui::RadioButton(resolution.label, &resolution == CurrentResolution())) {
      setting.Set(resolution.multiplier);
    }
    ImGui::EndDisabled();
  }
  u32 width = 0, height = 0, windowWidth = 0, windowHeight = 0;
  OchreGetRenderSize(&width, &height);
  OchreGetSurfaceSize(&windowWidth, &windowHeight);
  Note(fmt::format("Current render: {}x{}   Window: {}x{}", width, height, windowWidth,
                   windowHeight));
  if (ButtonRow("Use the monitor resolution (borderless fullscreen)")) {
    // One click changes two settings: the multiplier becomes 0, which is no entry's label here,
    // and the window goes borderless.
    setting.Set(0);
    ChooseDisplayMode(OCHRE_DISPLAY_BORDERLESS);
  }
}

void DrawWindow() {
  Heading("Window");
  DrawDisplayMode();
  Draw(Choice<std::string>{"Graphics API",
                           &RuntimeUserConfig::graphics_api,
                           {{"Automatic (Vulkan)", "auto"}, {"Vulkan", "vulkan"}}});
  Note(fmt::format("In use: {}.", BackendName()));
  // The setting says "disable" while the label names the filter itself, so the switch is inverted:
  // shown as on, it stands for disable_copy_filter being false.
  Draw(Switch{.label = "Console copy filter (softens the image like the Wii)",
              .setting = &RuntimeUserConfig::disable_copy_filter,
              .inverted = true});
  Draw(Switch{.label = "Show FPS", .setting = &RuntimeUserConfig::show_fps});
}

// Explains a difference between the samples that the renderer uses and those chosen; draws nothing
// when they agree.
void NoteSamples() {
  const u32 samples = ochre_get_msaa_samples();
  const u32 chosen = RuntimeConfigFile::Get().msaa.Configured();
  if (samples == chosen) return;
  const std::string inUse = fmt::format("In use now: {}x. ", samples);
  const u32 next = chosen > 1 ? 4 : 1;  // the renderer knows these two
  // Chosen 4 with 1 in use: next is 4, the choice itself, so a restart is all it takes. Going back
  // from 4 to 1 ends here too.
  if (next == chosen) {
    Note(inUse + "Applies after restart.");
  } else {
    // Chosen 2 with 1 in use: next is 4, so the note adds that a restart leads to 4x. Chosen 8
    // with 4 in use: next equals the samples already running, and the addition is left out.
    Note(inUse + fmt::format("This renderer has no {}x{}.", chosen,
                             next == samples ? "" : "; after restart it uses 4x"));
  }
}

void DrawQuality() {
  Heading("Quality");
  Draw(Choice<u32>{"Antialiasing",
                   &RuntimeUserConfig::msaa,
                   {{"No antialiasing (1x)", 1}, {"MSAA 2x", 2}, {"MSAA 4x", 4}, {"MSAA 8x", 8}}});
  NoteSamples();
  Note(
      "Each MSAA level has its own shaders: the first session with a new level compiles them "
      "again (possible stutters) until the cache covers it.");
  // The first choice stores 0, not the 1 that its label shows; the others store their own factor.
  Draw(Choice<u32>{"Anisotropic filtering",
                   &RuntimeUserConfig::anisotropic_filtering,
                   {{"As the game requests (1x)", 0}, {"2x", 2}, {"4x", 4}, {"8x", 8}, {"16x", 16}},
                   "Only affects textures with mipmaps and trilinear filtering; applies "
                   "immediately."});
  Draw(Switch{.label = "Per-pixel lighting",
              .setting = &RuntimeUserConfig::per_pixel_lighting,
              .note = "Dynamic lights, spotlights and smooth highlights instead of per-vertex. "
                      "Applies immediately; the first time it compiles new shaders (possible "
                      "stutters until the cache fills)."});
}

void DrawUpscaling() {
  Heading("Textures");
  Draw(Choice<u32>{"Texture upscaling (experimental)",
                   &RuntimeUserConfig::texture_upscale,
                   {{"Off", 0}, {"2x (Super-xBR)", 2}, {"4x (Super-xBR)", 4}}});
  Draw(Choice<u32>{"Largest texture to upscale",
                   &RuntimeUserConfig::texture_upscale_max_size,
                   {{"up to 128x128", 128},
                    {"up to 256x256", 256},
                    {"up to 512x512", 512},
                    {"up to 1024x1024", 1024}}});
  Draw(Amount{.label = "Sharpen after upscaling",
              .setting = &RuntimeUserConfig::texture_upscale_sharpen,
              .low = 0,
              .high = 1,
              .format = "%.2f"});
  Note(
      "Super-xBR filter on a worker thread as each texture loads; no files, no AI. The original "
      "texture shows until the upscaled one is ready. Restart to apply it to every texture. Known "
      "issue: magenta polygons in some rooms.");
  const OchreTextureUpscaleStats stats = ochre_get_texture_upscale_stats();
  // The shift by 20 turns bytes into whole megabytes, rounded down: 3,500,000 bytes show as 3. The
  // factor 1e-6 turns microseconds into seconds: 1,500,000 show as 1.5.
  Note(fmt::format(
      "Upscaled: {}, reused: {}, skipped: {}, pending: {}, GPU cache: {} MB, CPU: {:.1f} s",
      stats.upscaled, stats.reused, stats.skipped, stats.pending, stats.gpuCacheBytes >> 20,
      static_cast<f64>(stats.cpuMicroseconds) * 1e-6));
  Draw(Switch{.label = "Custom textures (texture_replacements folder)",
              .setting = &RuntimeUserConfig::texture_replacements});
  Draw(Switch{.label = "Dump game textures to Cache/texture_dumps",
              .setting = &RuntimeUserConfig::texture_dumps,
              .note = "Dumping requires custom textures to be enabled; it uses disk space."});
}

void DrawInterpolationGroup() {
  Heading("Frame interpolation");
  DrawInterpolation("Frame interpolation (Ochre)", &ImageRate::label);
  Note(
      "Game logic stays at 60 Hz; interpolated images are only inserted between two frames. Needs "
      "a 120 Hz or faster monitor and delays the real image by about one frame (more aiming "
      "latency). With 6x/8x the resolution drops to 4x.");
  // With interpolation off there is no last frame to describe, so the diagnostics aren't even
  // asked for.
  if (RuntimeConfigFile::Get().frame_interpolation_fps.Value() == 0) return;
  OchreFrameInterpolationDiagnostics last{};
  ochre_get_frame_interpolation_diagnostics(&last);
  // A frame without candidates would divide by zero, hence the 0. Otherwise the percentage is
  // rounded down: 2 of 3 gives 66.
  const u32 share = last.candidates == 0 ? 0 : last.matches * 100 / last.candidates;
  Note(fmt::format("Last frame: {} in-between, {}/{} draws paired ({}%), {}.",
                   last.interpolatedFrames, last.matches, last.candidates, share,
                   last.replaySafe ? "replayable" : "duplicated (EFB copy to RAM)"));
}

}  // namespace

void DrawVideoTab() {
  Draw(Choice<bool>{
      "Aspect ratio",
      &RuntimeUserConfig::widescreen,
      {{"Widescreen 16:9", true}, {"Standard 4:3", false}},
      "Presentation changes right away; the game re-lays out its image after a restart."});
  DrawResolutions();
  DrawWindow();
  DrawQuality();
  DrawUpscaling();
  DrawInterpolationGroup();
}

}  // namespace settings_overlay
