/*
 * Draws the lines of a settings panel and keeps the state they share. A Row measures label and
 * suffix, the control goes into the place they leave, and End reserves the whole area and handles
 * the explanation. The plain functions work on bare values; the Draw overloads find a Setting
 * through a member pointer, show it with a plain function and pass a change back. While a RowWidth
 * lives, it sets the width and explanations become tooltips; otherwise they wait in g_explanation
 * for TakeExplanation. A moved amount is only previewed, and g_chosen remembers it until
 * StoreChosenAmount.
 */
#include "overlay/rows.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

#include "overlay/appearance.h"

namespace settings_overlay {
namespace {

// At once: nothing gets in the way of the lines.
constexpr ImGuiHoveredFlags kExplains = ImGuiHoveredFlags_DelayNone;

f32 g_rowWidth = 0;  // 0: as wide as the window

Setting<f32>* g_chosen = nullptr;  // changed, but not written yet

// A view and not a copy: the tooltip's text must live until TakeExplanation has been called and
// its result used.
std::string_view g_explanation;  // of this pass

f32 Width() { return g_rowWidth > 0 ? g_rowWidth : ImGui::GetContentRegionAvail().x; }

// One line's place, with its label drawn. Its control may then be put anywhere in it.
class Row {
 public:
  Row(const Line& line, f32 controlWidth) : line_(line), start_(ImGui::GetCursorScreenPos()) {
    size_.x = Width();
    textWidth_ = size_.x - controlWidth - Em(0.8f);
    label_ = ImGui::CalcTextSize(line.label, nullptr, true, textWidth_);
    suffix_ = *line.suffix ? ImGui::CalcTextSize(line.suffix) : ImVec2();
    // The suffix moves below the label when both don't fit side by side. With a text width of 380,
    // a label of 300, a gap of 6 and a suffix of 80 need 386, so it goes below.
    suffixBelow_ = *line.suffix && label_.x + Em(0.4f) + suffix_.x > textWidth_;
    textHeight_ = label_.y + (suffixBelow_ ? suffix_.y : 0);
    // At least as high as a control, which PlaceControl centres in the line.
    size_.y = std::max(textHeight_ + Em(0.5f), ImGui::GetFrameHeight());
  }

  ImVec2 Start() const { return start_; }
  ImVec2 Size() const { return size_; }

  void DrawLabel() const {
    ImDrawList& list = *ImGui::GetWindowDrawList();
    const ImVec2 at(start_.x, std::floor(start_.y + (size_.y - textHeight_) / 2));
    // What follows "##" belongs to ImGui's ID and isn't shown. The draw list would print it, so
    // the end is searched here; CalcTextSize leaves it out through its `true`.
    const char* end = line_.label;
    while (*end != 0 && !(end[0] == '#' && end[1] == '#')) ++end;
    list.AddText(ImGui::GetFont(), ImGui::GetFontSize(), at, ImGui::GetColorU32(ImGuiCol_Text),
                 line_.label, end, textWidth_);
    if (!*line_.suffix) return;
    const ImVec2 behind(at.x + label_.x + Em(0.4f), at.y);
    const ImVec2 below(at.x, at.y + label_.y);
    list.AddText(suffixBelow_ ? below : behind, ImGui::GetColorU32(ImGuiCol_TextDisabled),
                 line_.suffix);
  }

  void PlaceControl(f32 width) const {
    const f32 frame = ImGui::GetFrameHeight();
    // Whole pixels keep the text of the control sharp.
    ImGui::SetCursorScreenPos(
        {start_.x + size_.x - width, std::floor(start_.y + (size_.y - frame) / 2)});
    ImGui::SetNextItemWidth(width);
  }

  // After the control.
  void End() const {
    // Asked before the Dummy below, which becomes ImGui's last item in place of the control.
    const bool onControl = ImGui::IsItemHovered(kExplains);
    // Back to the start, to reserve the whole line: the next one then begins below it, wherever
    // the control was put.
    ImGui::SetCursorScreenPos(start_);
    ImGui::Dummy(size_);
    if (!line_.tooltip) return;
    if (!onControl && !ImGui::IsItemHovered(kExplains)) return;
    if (g_rowWidth == 0) {
      g_explanation = line_.tooltip;
      return;
    }
    if (!ImGui::BeginTooltip()) return;
    ImGui::PushTextWrapPos(std::min(Em(34), ImGui::GetIO().DisplaySize.x * 0.8f));
    ImGui::TextUnformatted(line_.tooltip);
    ImGui::PopTextWrapPos();
    ImGui::EndTooltip();
  }

 private:
  // A reference, so the Line must outlive the Row.
  const Line& line_;
  ImVec2 start_, size_, label_, suffix_;
  f32 textWidth_ = 0, textHeight_ = 0;
  bool suffixBelow_ = false;
};

// 42 percent of the line, but at least 11 em: 16.8 of 40 em, and the minimum holds below about 26
// em.
f32 WideControl() { return std::max(Width() * 0.42f, Em(11)); }

// `right` is the middle of the switch's right edge.
void DrawSwitch(ImVec2 right, bool on) {
  const f32 height = Em(1.05f), width = Em(1.9f), radius = height / 2;
  const ImVec2 from(std::floor(right.x - width), std::floor(right.y - radius));
  const ImVec2 to(from.x + width, from.y + height);
  ImDrawList& list = *ImGui::GetWindowDrawList();
  const ImVec4 track = on ? colors::kAccent : ImVec4(0.62f, 0.70f, 0.75f, 0.28f);
  const ImVec4 knob = on ? ImVec4(0.03f, 0.08f, 0.12f, 1) : ImVec4(0.80f, 0.86f, 0.90f, 1);
  list.AddRectFilled(from, to, ImGui::GetColorU32(track), radius);
  list.AddCircleFilled({on ? to.x - radius : from.x + radius, from.y + radius}, radius * 0.72f,
                       ImGui::GetColorU32(knob));
}

// What waits for the next start shows what will be; the rest what is, whoever decided it.
template <typename T>
T Shown(const Setting<T>& setting, bool labelSaysWhen) {
  // A label that says itself when the change counts gets the present value, as the suffix is left
  // out there too.
  const bool waits = setting.Effect() != TakesEffect::AtOnce && !labelSaysWhen;
  return waits ? setting.Configured() : setting.Value();
}

void DrawWrapped(std::string_view text, const ImVec4& color) {
  // The wrap position is counted from the window's edge, hence the cursor's place is added to the
  // width.
  ImGui::PushTextWrapPos(ImGui::GetCursorPosX() + Width());
  ImGui::PushStyleColor(ImGuiCol_Text, color);
  ImGui::TextUnformatted(text.data(), text.data() + text.size());
  ImGui::PopStyleColor();
  ImGui::PopTextWrapPos();
}

void NoteIfAny(const char* note) {
  if (note) Note(note);
}

}  // namespace

// Empties the explanation as it is taken, so that a line the pointer has left doesn't explain
// itself in the next pass.
std::string_view TakeExplanation() { return std::exchange(g_explanation, {}); }

RowWidth::RowWidth(f32 width) { g_rowWidth = width; }
// Goes back to 0 and not to an earlier width, so these objects can't be nested.
RowWidth::~RowWidth() { g_rowWidth = 0; }

bool SwitchRow(const Line& line, bool on) {
  const Row row(line, Em(2));
  ImGui::PushID(line.label);
  // The whole line takes the press. It comes before label and switch so that its highlight lies
  // behind them, and its flag keeps the surrounding menu open.
  const bool switched =
      ImGui::Selectable("##switch", false, ImGuiSelectableFlags_DontClosePopups, row.Size());
  ImGui::PopID();
  row.DrawLabel();
  DrawSwitch({row.Start().x + row.Size().x, row.Start().y + row.Size().y / 2}, on);
  row.End();
  return switched;
}

int ChoiceRow(const Line& line, int selected, std::span<const char* const> items) {
  const f32 width = WideControl();
  const Row row(line, width);
  row.DrawLabel();
  row.PlaceControl(width);
  ImGui::PushID(line.label);
  // An index outside the list shows an empty box. The sign is tested before the cast, which would
  // turn -1 into a huge number.
  const bool known = selected >= 0 && static_cast<size_t>(selected) < items.size();
  int chosen = -1;
  const bool open = ImGui::BeginCombo("##choice", known ? items[static_cast<size_t>(selected)] : "",
                                      ImGuiComboFlags_HeightLargest);
  if (open) {
    for (int i = 0; i < static_cast<int>(items.size()); ++i) {
      // Choosing the item that is already selected counts as a choice, too.
      if (ImGui::Selectable(items[static_cast<size_t>(i)], i == selected)) chosen = i;
      if (i == selected) ImGui::SetItemDefaultFocus();
    }
    ImGui::EndCombo();
  }
  ImGui::PopID();
  row.End();
  return chosen;
}

bool SliderRow(const Line& line, f32& value, f32 low, f32 high, const char* format) {
  const f32 width = WideControl();
  const Row row(line, width);
  row.DrawLabel();
  row.PlaceControl(width);
  ImGui::PushID(line.label);
  // AlwaysClamp also holds numbers that are typed into the slider within low and high.
  const bool changed =
      ImGui::SliderFloat("##amount", &value, low, high, format, ImGuiSliderFlags_AlwaysClamp);
  ImGui::PopID();
  row.End();
  return changed;
}

bool ValueRow(const Line& line, const char* value) {
  const f32 width = WideControl();
  const Row row(line, width);
  row.DrawLabel();
  row.PlaceControl(width);
  ImGui::PushID(line.label);
  // Only what follows "###" makes the ID, so the button stays the same one while its value
  // changes. The pushed label keeps the lines apart.
  const bool pressed = ImGui::Button((std::string(value) + "###value").c_str(), {width, 0});
  ImGui::PopID();
  row.End();
  return pressed;
}

bool ButtonRow(const char* label) {
  const f32 natural = ImGui::CalcTextSize(label, nullptr, true).x + Em(1.6f);
  return ImGui::Button(label, {std::min(natural, Width()), 0});
}

void Note(std::string_view text) {
  DrawWrapped(text, ImGui::GetStyleColorVec4(ImGuiCol_TextDisabled));
}

void Warning(std::string_view text) { DrawWrapped(text, colors::kProblem); }

void Heading(const char* text, const char* suffix) {
  ImGui::Dummy({0, Em(0.2f)});
  ImGui::PushStyleColor(ImGuiCol_Text, colors::kAccent);
  ImGui::SeparatorText((std::string(text) + (*suffix ? " " : "") + suffix).c_str());
  ImGui::PopStyleColor();
}

bool Draw(const Switch& row) {
  Setting<bool>& setting = RuntimeConfigFile::Get().*row.setting;
  const bool shown = Shown(setting, row.labelSaysWhen);
  const Line line{row.label, row.tooltip, row.labelSaysWhen ? "" : WhenNoticed(setting)};
  const bool switched = SwitchRow(line, shown != row.inverted);
  // `shown` is the setting's value, not the switch's position. With `inverted`, a setting that is
  // true shows as off; a press stores false, and the switch is on.
  if (switched) setting.Set(!shown);
  NoteIfAny(row.note);
  return switched;
}

template <typename T>
bool Draw(const Choice<T>& row) {
  Setting<T>& setting = RuntimeConfigFile::Get().*row.setting;
  std::vector<const char*> labels;
  int selected = 0;  // the usual one, also for a value that has no line here
  const T value = Shown(setting, false);
  for (const Option<T>& option : row.options) {
    if (option.value == value) selected = static_cast<int>(labels.size());
    labels.push_back(option.label);
  }
  const int chosen = ChoiceRow({row.label, nullptr, WhenNoticed(setting)}, selected, labels);
  // The labels were added in the order of the options, one for each, so the index fits both.
  if (chosen >= 0) setting.Set(row.options[static_cast<size_t>(chosen)].value);
  NoteIfAny(row.note);
  return chosen >= 0;
}
// The template's body is only in this file, so a Choice of another type needs its own line here to
// link.
template bool Draw(const Choice<bool>&);
template bool Draw(const Choice<u32>&);
template bool Draw(const Choice<f32>&);
template bool Draw(const Choice<std::string>&);

bool Draw(const Amount& row) {
  Setting<f32>& setting = RuntimeConfigFile::Get().*row.setting;
  // Low, high and the slider use the shown unit. With a factor of 100, a stored 0.5 shows as 50,
  // and moving it to 55 previews 0.55.
  f32 shown = setting.Value() * row.factor;
  const Line line{row.label, row.tooltip, WhenNoticed(setting)};
  const bool changed = SliderRow(line, shown, row.low, row.high, row.format);
  if (changed) {
    // Only one amount can wait. When another slider moves, the earlier one is stored first, or its
    // change would never be written.
    if (g_chosen != &setting) StoreChosenAmount();
    g_chosen = &setting;
    setting.Preview(shown / row.factor);
  }
  NoteIfAny(row.note);
  return changed;
}

void StoreChosenAmount() {
  // The pointer is cleared as it is taken, so further calls do nothing until a slider moves again.
  if (Setting<f32>* setting = std::exchange(g_chosen, nullptr)) setting->Set(setting->Configured());
}

}  // namespace settings_overlay
