#include "overlay/picture_rows.h"

#include <algorithm>
#include <cmath>

#include "config/user_config.h"
#include "ochre.h"
#include "overlay/picture_settings.h"
#include "overlay/rows.h"

namespace settings_overlay {

const Resolution* CurrentResolution() {
  const f32 multiplier = RuntimeConfigFile::Get().resolution_multiplier.Value();
  const auto current = std::find_if(std::begin(kResolutions), std::end(kResolutions),
                                    [multiplier](const Resolution& resolution) {
                                      return std::abs(multiplier - resolution.multiplier) < 0.001f;
                                    });
  return current == std::end(kResolutions) ? nullptr : current;
}

void DrawDisplayMode() {
  constexpr const char* kDisplayModes[] = {"Windowed", "Borderless fullscreen",
                                           "Exclusive fullscreen"};
  const int mode = static_cast<int>(ochre_get_display_mode());
  const int chosen = ChoiceRow({"Display mode"}, mode, kDisplayModes);
  if (chosen >= 0) ChooseDisplayMode(static_cast<u32>(chosen));
}

void DrawInterpolation(const char* label, std::span<const char* const, 3> choices) {
  constexpr u32 kRates[] = {0, 120, 180};
  const Setting<u32>& setting = RuntimeConfigFile::Get().frame_interpolation_fps;
  const auto selected = std::find(std::begin(kRates), std::end(kRates), setting.Value());
  const int chosen = ChoiceRow({label, nullptr, WhenNoticed(setting)},
                               static_cast<int>(selected - std::begin(kRates)), choices);
  if (chosen >= 0) ChooseInterpolation(kRates[chosen]);
}

}  // namespace settings_overlay
