/*
 * Passes settings on at two moments. ApplyAtStartup exports some as environment variables, hands
 * others to the renderer, installs the GX stream and writes the console's SYSCONF file.
 * ApplyPresentation sets the shape of the picture and can run again whenever the setting changes.
 */
#include "start/host_options.h"

#include <cstdlib>
#include <iostream>

#include "bridge/gx_gpu_thread.h"
#include "bridge/gx_stream.h"
#include "config/config_places.h"
#include "config/console_settings_image.h"
#include "config/user_config.h"
#include "gx/gx_render_space.h"
#include "ios/nand_root.h"
#include "ochre.h"
#include "platform/atomic_file.h"
#include "vi.h"

namespace fs = std::filesystem;

namespace KelvaneHostOptions {
namespace {

// Tells code that reads only the environment. What the user has put there wins over the file.
void Export(const char* variable, bool value) {
  const char* present = std::getenv(variable);
  // An empty variable counts as unset. It does exist, though, so setenv needs its overwrite flag
  // to replace it.
  if (!present || !*present) setenv(variable, value ? "1" : "0", 1);
}

void Export(const Setting<bool>& setting) {
  Export(setting.Terms().variable, setting.Configured());
}

bool WriteConsoleSettings(const std::vector<u8>& image) {
  const fs::path folder = RuntimeNandPath::DiscoverNandRootPath() / "shared2" / "sys";
  const fs::path file = folder / "SYSCONF";
  std::error_code ignored;
  fs::create_directories(folder, ignored);
  const std::string_view bytes(reinterpret_cast<const char*>(image.data()), image.size());
  std::string present;
  platform::ReadWholeFile(file, present);
  // A file that already holds these bytes isn't written again, which counts as success.
  if (present == bytes || !platform::ReplaceFile(file, bytes)) return true;
  std::cerr << "[runtime-config] [kelvane-sysconf] could not write "
            << RuntimeConfigFile::PathToUtf8(file) << std::endl;
  return false;
}

void ApplyConsoleSettings() {
  constexpr int kByte = 3;  // the entry type of a single byte
  constexpr u8 kEnglish = 1;
  const std::string sound = RuntimeConfigFile::Get().sound_mode.Value();
  const u8 aspect = RuntimeConfigFile::Get().widescreen.Value() ? 1 : 0;
  // Whatever is neither mono nor surround gives 1, so an unknown word still yields one of the
  // three values.
  const u8 soundMode = sound == "mono" ? 0 : sound == "surround" ? 2 : 1;
  const std::vector<u8> image = WiiSysconf::Build({{"IPL.AR", kByte, {aspect}},
                                                   {"IPL.SND", kByte, {soundMode}},
                                                   {"IPL.LNG", kByte, {kEnglish}}});
  // The log line below speaks of values that are in the file, so it is skipped after a failed
  // write.
  if (!WriteConsoleSettings(image)) return;
  std::cerr << "[runtime-config] [kelvane-sysconf] aspect=" << (aspect == 0 ? "4:3" : "16:9")
            << " sound=" << sound << " language=english" << std::endl;
}

}  // namespace

void ApplyAtStartup() {
  const RuntimeUserConfig& config = RuntimeConfigFile::Get();
  Export(config.gpu_thread);
  KelvaneGxStream::Install();
  ochre_set_async_decoder(config.ochre_decode_thread.Value());
  Export(config.overlap_encode);
  Export(config.lazy_end_drain);
  Export(config.present_on_copy);
  // The variable has the opposite sense of the setting: with host_audio_resampler on, it is
  // exported as 0.
  Export("OXBARROW_AUDIO_SDL_RESAMPLER", !config.host_audio_resampler.Value());
  ochre_set_parallel_texture_decode(config.parallel_texture_decode.Value());
  ochre_set_gpu_cmpr_decode(config.gpu_texture_decode.Value());
  ApplyConsoleSettings();
}

void ApplyPresentation(bool widescreen) {
  constexpr u32 kFit = 0;
  constexpr u32 kForcedWide = 3;
  // Held over both calls, so that code under the same lock doesn't see the new viewport policy
  // together with the old aspect lock.
  const GxGpuThread::Lock lock;
  if (widescreen) {
    VIUnlockAspectRatio();
    OchreSetViewportPolicy(kForcedWide);
  } else {
    OchreSetViewportPolicy(kFit);
    VILockAspectRatio(4, 3);
  }
  std::cerr << "[runtime-config] [kelvane-presentation] aspect=" << (widescreen ? "16:9" : "4:3")
            << std::endl;
}

}  // namespace KelvaneHostOptions
