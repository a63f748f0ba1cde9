/*
 * Draws a small panel over the picture with the state of the mouse look and the key that switches
 * it. In each drawing pass Advance moves the fade and the clock in g_hint and returns how long the
 * long form has been shown. DrawMouseLookHint derives the flash and the choice of form from the
 * times and builds a HintPanel, which measures itself in its constructor and then draws.
 * PreviewMouseLookHint only notes the current frame, which Advance then takes as a reason to show
 * the hint in full.
 */
#include "overlay/mouse_look_hint.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <string>

#include "config/user_config.h"
#include "input/key_bindings.h"
#include "input/mouse_look.h"
#include "overlay/appearance.h"
#include "overlay/key_icons.h"
#include "overlay/overlay_windows.h"
#include "platform/language.h"
#include "rso_modules.h"

namespace settings_overlay {
namespace {

constexpr s64 kSecond = 1'000'000'000;

struct Color {
  int red, green, blue;
};
constexpr Color kCyan{96, 214, 255}, kPanel{6, 18, 30}, kHighlight{200, 245, 255};
constexpr Color kOn{90, 255, 170}, kOff{255, 140, 60}, kOnText{170, 255, 215};
constexpr Color kOffText{255, 190, 130}, kHintText{190, 236, 255}, kKeyText{235, 252, 255};

struct Texts {
  const char *title, *on, *off, *press, *assign, *turnOff, *turnOn;
};
constexpr Texts kEnglish{
    "MOUSE LOOK",     "ON",           "OFF", "Press", "Assign a key in F1 > Controls",
    "to turn it off", "to turn it on"};
constexpr Texts kSpanish{"VISTA CON RATÓN",
                         "ACTIVADA",
                         "DESACTIVADA",
                         "Pulsa",
                         "Asigna una tecla en F1 > Controls",
                         "para desactivarla",
                         "para activarla"};
constexpr const char* kSeparator = "\u00B7";

// Text heights, in the hint's own unit.
constexpr f32 kTitleSize = 20, kKeySize = 15, kHintSize = 16;
constexpr f32 kKeyHeight = 21;

struct HintState {
  u64 frame = 0;
  u64 editFrame = 0;  // of the last preview
  bool wasEligible = false;
  s64 shownSince = 0;
  f32 alpha = 0;
};
// Starts at 2 so that editFrame, still 0, doesn't pass for a fresh preview: the first Advance
// compares 0 + 2 with 3.
HintState g_hint{.frame = 2};

// For developers: shows it all the time.
bool IsPreview() {
  static const bool preview = std::getenv("OXBARROW_KELVANE_MOUSE_LOOK_HINT_PREVIEW") != nullptr;
  return preview;
}

// The developers' preview replaces only the mouse look's own test: the mode must still be on, and
// the front end, the options and the top bar still hide the hint.
bool Eligible() {
  return RuntimeConfigFile::KelvaneKeyboardMouseMode() &&
         (IsPreview() || KelvaneMouseLook::Eligible()) && !KelvaneFrontEndActive() &&
         !g_kelvaneOptionsOpen && !g_topBarVisible;
}

// Fades the hint and says how long its long form has been there. Below 0: nothing to draw.
s64 Advance() {
  ++g_hint.frame;
  // A preview noted at frame 10 counts in passes 11 and 12 and is over at 13, so one pass without
  // a new request doesn't end it.
  const bool editing = g_hint.editFrame + 2 >= g_hint.frame;
  const bool eligible = editing || Eligible();
  const s64 now = KelvaneMouseLook::NowNanoseconds();
  const bool appears = eligible && !g_hint.wasEligible;
  g_hint.wasEligible = eligible;
  // While the place is being chosen the clock is held at zero, which keeps the long form on
  // screen.
  if (appears || editing) g_hint.shownSince = now;
  // A toggle brings the long form back, even if the hint had already shrunk.
  g_hint.shownSince = std::max(g_hint.shownSince, KelvaneMouseLook::LastToggleNs());
  // The developers' preview starts over after 12 seconds, which shows the long and the short form
  // for 6 seconds each.
  if (IsPreview() && now - g_hint.shownSince > 12 * kSecond) g_hint.shownSince = now;
  // At 4 per second a fade takes a quarter of a second. The limit on the frame time holds a single
  // long frame to a step of 0.4.
  const f32 step = 4 * std::clamp(ImGui::GetIO().DeltaTime, 0.0f, 0.1f);
  g_hint.alpha = editing ? 1 : std::clamp(g_hint.alpha + (eligible ? step : -step), 0.0f, 1.0f);
  return g_hint.alpha > 0 ? now - g_hint.shownSince : -1;
}

// Takes the second binding only if the first is unset. Empty if neither is set, and the panel then
// asks for a key to be assigned.
std::string ToggleKey() {
  constexpr u32 kAction = KelvaneKeyBindings::kMouseLookToggleAction;
  u32 code = KelvaneKeyBindings::Binding(kAction, 0);
  if (code == 0) code = KelvaneKeyBindings::Binding(kAction, 1);
  return code == 0 ? "" : KelvaneKeyIcons::KeyLabel(code);
}

// The rectangle with its corners cut off, as the draw list's path.
void ChamferPath(ImDrawList& list, ImVec2 a, ImVec2 b, f32 cut) {
  const ImVec2 corners[] = {{a.x + cut, a.y}, {b.x - cut, a.y}, {b.x, a.y + cut}, {b.x, b.y - cut},
                            {b.x - cut, b.y}, {a.x + cut, b.y}, {a.x, b.y - cut}, {a.x, a.y + cut}};
  for (const ImVec2& corner : corners) list.PathLineTo(corner);
}

// One drawing of the hint: measures first, then draws from left to right.
class HintPanel {
 public:
  HintPanel(bool enabled, f32 flash, bool compact)
      : texts_(platform::UserReads("es") ? kSpanish : kEnglish),
        enabled_(enabled),
        compact_(compact),
        flash_(flash),
        opacity_(g_hint.alpha * (compact ? 0.72f : 1)),
        key_(ToggleKey()) {
    const f32 height = ImGui::GetIO().DisplaySize.y;
    // A screen 1440 high gives 1.33, one 540 high is held at 0.6, and the player's own factor
    // multiplies that. This comes first, for Width needs scale_, and Place needs keyWidth_.
    scale_ = std::clamp(height / 1080, 0.6f, 2.0f) *
             std::clamp(RuntimeConfigFile::Get().mouse_look_hint_scale.Value(), 0.4f, 2.0f);
    keyWidth_ = key_.empty() ? 0 : Width(key_.c_str(), kKeySize) + 12 * scale_;
    Place();
  }

  // Here x is the pen: Text returns where its text ends, and the gaps are added to that. These
  // steps have to match the sums in Place, or the frame no longer fits its contents.
  void Draw() {
    DrawFrame();
    DrawLamp();
    const f32 gap = 7 * scale_;
    const f32 titleTop = std::floor(center_ - 10 * scale_);
    f32 x = left_ + 36.5f * scale_;
    x = Text({x, titleTop}, texts_.title, kTitleSize, kCyan, opacity_) + gap;
    x = Text({x, titleTop}, kSeparator, kTitleSize, kCyan, 0.6f * opacity_) + gap;
    x = Text({x, titleTop}, State(), kTitleSize, enabled_ ? kOnText : kOffText, opacity_);
    if (compact_) {
      if (!key_.empty()) DrawKey(x + 1.5f * gap);
      return;
    }
    x += gap;
    list_.AddLine({x, top_ + gap}, {x, bottom_ - gap}, Shade(kCyan, 0.45f * opacity_));
    const f32 hintTop = std::floor(center_ - 8 * scale_);
    x = Text({x + gap + 1, hintTop}, LeadIn(), kHintSize, kHintText, 0.92f * opacity_);
    if (key_.empty()) return;
    DrawKey(x + gap);
    Text({x + 2 * gap + keyWidth_, hintTop}, Action(), kHintSize, kHintText, 0.92f * opacity_);
  }

 private:
  const char* State() const { return enabled_ ? texts_.on : texts_.off; }
  const char* LeadIn() const { return key_.empty() ? texts_.assign : texts_.press; }
  const char* Action() const { return enabled_ ? texts_.turnOff : texts_.turnOn; }

  f32 Width(const char* text, f32 size) const {
    return font_->CalcTextSizeA(size * scale_, FLT_MAX, 0, text).x;
  }

  void Place() {
    // The title starts 36.5 units in, and two gaps of 7 follow, together 50.5 of the 66 units
    // here; the other 15.5 stay free at the right end.
    f32 width = 35 * scale_ + Width(texts_.title, kTitleSize) + Width(State(), kTitleSize) +
                Width(kSeparator, kTitleSize) + 31 * scale_;
    if (!compact_) width += 14 * scale_ + Width(LeadIn(), kHintSize) + 1;
    if (!key_.empty()) {
      width += keyWidth_ + (compact_ ? 10.5f * scale_ : 14 * scale_ + Width(Action(), kHintSize));
    }
    const f32 height = 31 * scale_;
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    const RuntimeUserConfig& settings = RuntimeConfigFile::Get();
    const f32 x = std::clamp(settings.mouse_look_hint_x.Value(), 0.0f, 1.0f);
    const f32 y = std::clamp(settings.mouse_look_hint_y.Value(), 0.0f, 1.0f);
    // The player's x sets the middle of the panel, and y its top. On a screen 1920 wide, 0.5 puts
    // a panel of 400 at 760, while 0 would give -200, which becomes 0. The inner max keeps the
    // upper limit from falling below the lower one when the panel is wider than the screen.
    left_ =
        std::clamp(std::floor(x * display.x - width / 2), 0.0f, std::max(display.x - width, 0.0f));
    top_ = std::clamp(std::floor(y * display.y), 0.0f, std::max(display.y - height, 0.0f));
    right_ = left_ + width;
    bottom_ = top_ + height;
    center_ = top_ + height / 2;
  }

  static ImU32 Shade(Color color, f32 alpha) {
    return IM_COL32(color.red, color.green, color.blue,
                    std::lround(255 * std::clamp(alpha, 0.0f, 1.0f)));
  }

  f32 Text(ImVec2 at, const char* text, f32 size, Color color, f32 alpha) {
    list_.AddText(font_, size * scale_, at, Shade(color, alpha), text);
    return at.x + Width(text, size);
  }

  void Outline(f32 grown, f32 cut, Color color, f32 alpha, f32 thickness) {
    grown *= scale_;
    ChamferPath(list_, {left_ - grown, top_ - grown}, {right_ + grown, bottom_ + grown},
                cut * scale_);
    list_.PathStroke(Shade(color, alpha), ImDrawFlags_Closed, thickness * scale_);
  }

  // Goes from back to front: glow, panel, fine lines, border, highlight. A full flash lifts the
  // glow from 0.06 to 0.18 and the border from 0.75 to 1, before opacity_ is applied.
  void DrawFrame() {
    const f32 glow = (0.06f + 0.12f * flash_) * opacity_;
    Outline(4, 9, kCyan, glow, 1.8f);
    Outline(2, 8, kCyan, glow, 1.8f);
    ChamferPath(list_, {left_, top_}, {right_, bottom_}, 7 * scale_);
    list_.PathFillConvex(Shade(kPanel, 0.78f * opacity_));
    // Three units below the top, the corner cut of 7 leaves the edge 4 units in, so lines that
    // start at 4.2 stay within the panel.
    for (f32 y = top_ + 3 * scale_; y < bottom_ - 2 * scale_; y += 3 * scale_) {
      list_.AddLine({left_ + 4.2f * scale_, y}, {right_ - 4.2f * scale_, y},
                    Shade(kCyan, 0.035f * opacity_));
    }
    Outline(0, 7, kCyan, (0.75f + 0.25f * flash_) * opacity_, 1.4f);
    const f32 width = right_ - left_;
    list_.AddLine({left_ + 0.35f * width, top_}, {left_ + 0.65f * width, top_},
                  Shade(kHighlight, 0.9f * opacity_), 2 * scale_);
  }

  void DrawLamp() {
    const Color color = enabled_ ? kOn : kOff;
    const ImVec2 at(left_ + 22.5f * scale_, center_);
    const f32 reach = 7 * scale_;
    list_.AddCircleFilled(at, 11.2f * scale_, Shade(color, 0.18f * opacity_), 20);
    list_.AddQuadFilled({at.x, at.y - reach}, {at.x + reach, at.y}, {at.x, at.y + reach},
                        {at.x - reach, at.y}, Shade(color, opacity_));
  }

  void DrawKey(f32 left) {
    const f32 height = kKeyHeight * scale_;
    const f32 top = std::floor(center_ - height / 2);
    const ImVec2 to(left + keyWidth_, top + height);
    ChamferPath(list_, {left, top}, to, 3 * scale_);
    list_.PathFillConvex(Shade(kCyan, 0.16f * opacity_));
    // Filling has emptied the path, so the outline needs it laid out again.
    ChamferPath(list_, {left, top}, to, 3 * scale_);
    list_.PathStroke(Shade(kCyan, 0.9f * opacity_), ImDrawFlags_Closed, 1.2f * scale_);
    const f32 x = left + (keyWidth_ - Width(key_.c_str(), kKeySize)) / 2;
    Text({x, std::floor(center_ - kKeySize * scale_ / 2)}, key_.c_str(), kKeySize, kKeyText,
         opacity_);
  }

  ImDrawList& list_ = *ImGui::GetForegroundDrawList();
  ImFont* const font_ = HudFont() ? HudFont() : ImGui::GetFont();
  const Texts& texts_;
  const bool enabled_, compact_;
  const f32 flash_, opacity_;
  const std::string key_;
  f32 scale_ = 1, keyWidth_ = 0;
  f32 left_ = 0, top_ = 0, right_ = 0, bottom_ = 0, center_ = 0;
};

}  // namespace

// The alpha keeps this true while the hint fades out, when Eligible no longer is.
bool HasMouseLookHint() { return g_hint.alpha > 0 || Eligible(); }

void PreviewMouseLookHint() { g_hint.editFrame = g_hint.frame; }

void DrawMouseLookHint() {
  constexpr s64 kLongForm = 6 * kSecond, kFlash = 600'000'000;
  const s64 shownFor = Advance();
  if (shownFor < 0) return;
  const s64 toggled = KelvaneMouseLook::LastToggleNs();
  const s64 since = KelvaneMouseLook::NowNanoseconds() - toggled;
  // A time of 0 is no toggle. After a real one the flash falls evenly: 1 at once, 0.5 after 300
  // ms, 0 from 600 ms on.
  const bool flashes = toggled > 0 && since < kFlash;
  const f32 flash = flashes ? 1 - static_cast<f32>(since) / static_cast<f32>(kFlash) : 0;
  HintPanel(KelvaneMouseLook::Enabled(), flash, shownFor >= kLongForm).Draw();
}

}  // namespace settings_overlay
