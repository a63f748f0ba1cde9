/*
 * Chooses the overlay's fonts, colors and measures, and fits them to the window. ImGuiInit finds
 * the font files and builds the first atlas; FollowWindowSize then compares the window with the
 * size last wanted. A change first stretches the existing letters through ShowAt, and BuildFonts
 * draws sharp ones once the size has rested. All of this shares g_fonts, and BuildFonts must have
 * run before ShowAt, which divides by the atlas's text height.
 */
#include "overlay/appearance.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <iostream>

#include "ochre.h"
#include "overlay/settings_overlay.h"
#include "platform/system_fonts.h"

namespace settings_overlay {
namespace {

constexpr const char* kTextFonts[] = {"DejaVuSans.ttf", "NotoSans-Regular.ttf",
                                      "LiberationSans-Regular.ttf"};
constexpr const char* kBoldFonts[] = {"DejaVuSansCondensed-Bold.ttf", "DejaVuSans-Bold.ttf",
                                      "LiberationSans-Bold.ttf", "NotoSans-Bold.ttf"};
// Fixed, unlike the text's height: the HUD font does not follow the window.
constexpr f32 kHudFontPixels = 34;

// Latin letters, punctuation, and the arrows that some keys are named after.
constexpr ImWchar kGlyphs[] = {0x20, 0x17F, 0x2010, 0x2027, 0x2190, 0x2193, 0};

struct Fonts {
  std::filesystem::path text, hud;  // empty: the system has none
  ImFont* hudFont = nullptr;
  f32 pixels = 0;  // the text's height as the atlas has it
  // A window that is being resized gets its letters when it stands still.
  f32 wanted = 0;
  // In ImGui's clock, in seconds. Each change of the wanted height restarts it.
  f64 wantedSince = 0;
};
Fonts g_fonts;

struct Extent {
  f32 width, height, density;  // in points; pixels per point
};

f32 TextPixels(const Extent& window) {
  // The tighter side decides. A window of 1280 x 720 points gives min(720 / 40, 1280 / 62) =
  // min(18, 20.6) = 18 points, which is 36 pixels at density 2. The limits of 14 and 48 are points
  // too, so they apply before the density does.
  constexpr f32 kLinesInWindow = 40, kLettersAcross = 62, kSmallest = 14, kLargest = 48;
  const f32 points = std::min(window.height / kLinesInWindow, window.width / kLettersAcross);
  return std::round(std::clamp(points, kSmallest, kLargest) * window.density);
}

void BuildFonts(f32 pixels) {
  ImFontAtlas& atlas = *ImGui::GetIO().Fonts;
  // Frees the old fonts, so any ImFont pointer taken earlier is dead. That is why hudFont is set
  // anew below.
  atlas.Clear();
  const auto add = [&atlas](const std::filesystem::path& file, f32 size) -> ImFont* {
    if (file.empty()) return nullptr;
    ImFontConfig config;
    config.OversampleH = config.OversampleV = 2;
    return atlas.AddFontFromFileTTF(file.c_str(), size, &config, kGlyphs);
  };
  // The text font goes in first because ImGui draws with the atlas's first font unless told
  // otherwise. Without a usable file, ImGui's built-in font takes that place at the same height.
  if (!add(g_fonts.text, pixels)) {
    ImFontConfig config;
    config.SizePixels = pixels;
    atlas.AddFontDefault(&config);
  }
  // Null when there is no bold font; users of HudFont have to expect that.
  g_fonts.hudFont = add(g_fonts.hud, kHudFontPixels);
  g_fonts.pixels = pixels;
}

void SetColors(ImGuiStyle& style) {
  ImGui::StyleColorsDark(&style);
  // One light blue serves for most controls; only its opacity tells resting, hovered and active
  // states apart.
  const auto tinted = [](f32 alpha) { return ImVec4(0.376f, 0.839f, 1, alpha); };
  const std::pair<ImGuiCol, ImVec4> colors[] = {
      {ImGuiCol_Text, {0.92f, 0.96f, 0.98f, 1}},
      {ImGuiCol_TextDisabled, {0.62f, 0.70f, 0.75f, 1}},
      {ImGuiCol_WindowBg, {0.035f, 0.07f, 0.105f, 0.95f}},
      {ImGuiCol_PopupBg, {0.05f, 0.095f, 0.135f, 0.98f}},
      {ImGuiCol_MenuBarBg, {0.035f, 0.07f, 0.105f, 0.95f}},
      {ImGuiCol_Border, tinted(0.22f)},
      {ImGuiCol_FrameBg, tinted(0.10f)},
      {ImGuiCol_FrameBgHovered, tinted(0.20f)},
      {ImGuiCol_FrameBgActive, tinted(0.30f)},
      {ImGuiCol_TitleBg, {0.05f, 0.11f, 0.16f, 1}},
      {ImGuiCol_TitleBgActive, {0.06f, 0.16f, 0.23f, 1}},
      {ImGuiCol_TitleBgCollapsed, {0.05f, 0.11f, 0.16f, 0.8f}},
      {ImGuiCol_CheckMark, tinted(1)},
      {ImGuiCol_SliderGrab, tinted(0.75f)},
      {ImGuiCol_SliderGrabActive, tinted(1)},
      {ImGuiCol_Button, tinted(0.16f)},
      {ImGuiCol_ButtonHovered, tinted(0.30f)},
      {ImGuiCol_ButtonActive, tinted(0.45f)},
      {ImGuiCol_Header, tinted(0.18f)},
      {ImGuiCol_HeaderHovered, tinted(0.16f)},
      {ImGuiCol_HeaderActive, tinted(0.28f)},
      {ImGuiCol_Separator, tinted(0.18f)},
      {ImGuiCol_Tab, tinted(0.08f)},
      {ImGuiCol_TabHovered, tinted(0.32f)},
      {ImGuiCol_TabActive, tinted(0.26f)},
      {ImGuiCol_ScrollbarBg, {0, 0, 0, 0}},
      {ImGuiCol_ScrollbarGrab, tinted(0.25f)},
      {ImGuiCol_ResizeGrip, tinted(0.12f)},
      {ImGuiCol_ResizeGripHovered, tinted(0.35f)},
      {ImGuiCol_ResizeGripActive, tinted(0.6f)},
      {ImGuiCol_NavHighlight, tinted(0.9f)},
      {ImGuiCol_TableHeaderBg, tinted(0.14f)},
      {ImGuiCol_TableRowBgAlt, tinted(0.04f)},
      {ImGuiCol_ModalWindowDimBg, {0, 0, 0, 0.5f}},
  };
  // Colors that the table leaves out keep the values of ImGui's dark theme.
  for (const auto& [index, color] : colors) style.Colors[index] = color;
}

// Takes the text's height in points and derives the paddings and roundings from it. It starts from
// a fresh ImGuiStyle, so repeated calls do not add up. With an em of 18, pixels(0.5f) is 9 and
// pixels(0.28f) is 5.04, rounded to 5.
void SetStyle(f32 em) {
  ImGuiStyle style;
  SetColors(style);
  // Windows measure their contents in whole pixels.
  const auto pixels = [em](f32 count) { return std::round(count * em); };
  style.WindowPadding = {pixels(0.8f), pixels(0.6f)};
  style.FramePadding = {pixels(0.5f), pixels(0.28f)};
  style.ItemSpacing = {pixels(0.5f), pixels(0.35f)};
  style.ItemInnerSpacing = {pixels(0.4f), pixels(0.3f)};
  style.CellPadding = {pixels(0.3f), pixels(0.15f)};
  style.ScrollbarSize = pixels(0.8f);
  style.GrabMinSize = pixels(0.8f);
  style.WindowRounding = style.PopupRounding = pixels(0.35f);
  style.FrameRounding = style.TabRounding = style.GrabRounding = style.ScrollbarRounding =
      pixels(0.25f);
  style.WindowTitleAlign = {0.5f, 0.5f};
  style.SeparatorTextPadding = {0, pixels(0.3f)};
  style.DisplaySafeAreaPadding = {};
  ImGui::GetStyle() = style;
}

// Until letters of the right size are drawn, the old ones are stretched.
void ShowAt(f32 pixels, f32 density) {
  // The atlas is in pixels, ImGui's layout in points. With letters built at 36 pixels and density
  // 2, the scale is 36 / 36 / 2 = 0.5, so text is 18 points high. If 40 pixels are wanted before a
  // rebuild, it is 40 / 36 / 2 = 0.56, or 20 points.
  ImGui::GetIO().FontGlobalScale = pixels / g_fonts.pixels / density;
  SetStyle(pixels / density);
}

}  // namespace

std::filesystem::path FindBoldFont() { return platform::FindFont(kBoldFonts); }

// Ask again in each frame instead of keeping the pointer, since a rebuild of the atlas ends its
// life.
ImFont* HudFont() { return g_fonts.hudFont; }

void ImGuiInit(const OchreWindowSize* size) {
  ImGui::GetIO().ConfigFlags |= ImGuiConfigFlags_NavEnableKeyboard;
  g_fonts.text = platform::FindFont(kTextFonts);
  g_fonts.hud = FindBoldFont();
  if (!g_fonts.hud.empty()) {
    std::cerr << "[runtime] [mouse-look-hint] HUD font " << g_fonts.hud.filename().string()
              << std::endl;
  }
  // At least 1, because the density divides by it.
  const f32 width = static_cast<f32>(std::max(size->width, 1u));
  const f32 density = std::max(static_cast<f32>(size->nativeFbWidth) / width, 1.0f);
  g_fonts.wanted = TextPixels({width, static_cast<f32>(size->height), density});
  BuildFonts(g_fonts.wanted);
  ShowAt(g_fonts.wanted, density);
}

void FollowWindowSize() {
  constexpr f64 kStandsStill = 0.25;  // seconds
  // ImGui has no draw data between NewFrame and Render, and the atlas must not change then. Before
  // the very first frame there is none either, hence the test of the frame count.
  const bool frameOpen = ImGui::GetFrameCount() != 0 && ImGui::GetDrawData() == nullptr;
  const ImGuiIO& io = ImGui::GetIO();
  if (frameOpen || io.DisplaySize.x <= 0) return;
  const f32 density = std::max(io.DisplayFramebufferScale.y, 1.0f);
  const f32 pixels = TextPixels({io.DisplaySize.x, io.DisplaySize.y, density});
  // Both heights are rounded to whole pixels, so small changes of the window often end here
  // without any work.
  if (pixels != g_fonts.wanted) {
    g_fonts.wanted = pixels;
    g_fonts.wantedSince = ImGui::GetTime();
    if (g_fonts.pixels > 0) ShowAt(pixels, density);
  }
  // Without an atlas there is nothing to stretch, so the first build does not wait.
  const bool waits = g_fonts.pixels > 0 && ImGui::GetTime() - g_fonts.wantedSince < kStandsStill;
  // A window that returns to its old size needs no rebuild: the ShowAt above has already set the
  // scale back.
  if (pixels == g_fonts.pixels || waits) return;
  BuildFonts(pixels);
  ShowAt(pixels, density);
}

}  // namespace settings_overlay
