/*
 * Draws the rows for display mode and in-between images, and finds the configured size among the
 * known ones. A row returns the index chosen in this pass, or a negative number; a choice goes to
 * picture_settings, which applies and stores it.
 */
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
                                      // Leaves room for rounding: 1.5004 still counts as 1.5x,
                                      // while 1.25 matches none and gives null.
                                      return std::abs(multiplier - resolution.multiplier) < 0.001f;
                                    });
  return current == std::end(kResolutions) ? nullptr : current;
}

void DrawDisplayMode() {
  constexpr const char* kDisplayModes[] = {"Windowed", "Borderless fullscreen",
                                           "Exclusive fullscreen"};
  // Taken from the renderer and not from the file, so the row shows the mode the window really
  // has. The names above are in the order of the mode numbers.
  const int mode = static_cast<int>(ochre_get_display_mode());
  const int chosen = ChoiceRow({"Display mode"}, mode, kDisplayModes);
  if (chosen >= 0) ChooseDisplayMode(static_cast<u32>(chosen));
}

void DrawInterpolation(const char* label, const char* ImageRate::*choice) {
  const Setting<u32>& setting = RuntimeConfigFile::Get().frame_interpolation_fps;
  const char* choices[std::size(kImageRates)];
  // `choice` serves as the projection and picks one of the two labels from each rate.
  std::ranges::transform(kImageRates, choices, choice);
  const auto selected =
      std::ranges::find(kImageRates, setting.Value(), &ImageRate::imagesPerSecond);
  const int chosen = ChoiceRow({label, nullptr, WhenNoticed(setting)},
                               static_cast<int>(selected - std::begin(kImageRates)), choices);
  if (chosen >= 0) ChooseInterpolation(kImageRates[chosen].imagesPerSecond);
}

}  // namespace settings_overlay
