#include "start/host_options.h"

#include <cstdlib>
#include <iostream>

#include "bridge/gx_gpu_thread.h"
#include "bridge/gx_stream.h"
#include "config/console_settings_image.h"
#include "gx/gx_render_space.h"
#include "ios/nand_root.h"
#include "ochre.h"
#include "platform/atomic_file.h"
#include "runtime_config.h"
#include "vi.h"

namespace fs = std::filesystem;

namespace KelvaneHostOptions {
namespace {

using Option = std::optional<bool> RuntimeUserConfig::*;

// What the user has put into the environment wins over the file.
void ExportOption(Option option, const char* variable, bool invert = false) {
  const char* present = std::getenv(variable);
  if (present && *present) return;
  const bool value = (RuntimeConfigFile::Get().*option).value_or(true) != invert;
  setenv(variable, value ? "1" : "0", 1);
}

std::string SoundMode() { return RuntimeConfigFile::Get().sound_mode.value_or("stereo"); }

bool WriteConsoleSettings(const std::vector<u8>& image) {
  const fs::path folder = RuntimeNandPath::DiscoverNandRootPath() / "shared2" / "sys";
  const fs::path file = folder / "SYSCONF";
  std::error_code ignored;
  fs::create_directories(folder, ignored);
  const std::string_view bytes(reinterpret_cast<const char*>(image.data()), image.size());
  std::string present;
  platform::ReadWholeFile(file, present);
  if (present == bytes || !platform::ReplaceFile(file, bytes)) return true;
  std::cerr << "[runtime-config] [kelvane-sysconf] could not write "
            << RuntimeConfigFile::PathToUtf8(file) << std::endl;
  return false;
}

void ApplyConsoleSettings() {
  constexpr int kByte = 3;  // the entry type of a single byte
  constexpr u8 kEnglish = 1;
  const std::string sound = SoundMode();
  const u8 aspect = RuntimeConfigFile::Get().widescreen.value_or(true) ? 1 : 0;
  const u8 soundMode = sound == "mono" ? 0 : sound == "surround" ? 2 : 1;
  const std::vector<u8> image = WiiSysconf::Build({{"IPL.AR", kByte, {aspect}},
                                                   {"IPL.SND", kByte, {soundMode}},
                                                   {"IPL.LNG", kByte, {kEnglish}}});
  if (!WriteConsoleSettings(image)) return;
  std::cerr << "[runtime-config] [kelvane-sysconf] aspect=" << (aspect == 0 ? "4:3" : "16:9")
            << " sound=" << sound << " language=english" << std::endl;
}

}  // namespace

void ApplyAtStartup() {
  using Config = RuntimeUserConfig;
  ExportOption(&Config::gpu_thread, "OXBARROW_KELVANE_GPU_THREAD");
  KelvaneGxStream::Install();
  ochre_set_async_decoder(RuntimeConfigFile::KelvaneOption(&Config::ochre_decode_thread,
                                                           "OXBARROW_OCHRE_DECODE_THREAD", false));
  ExportOption(&Config::overlap_encode, "OXBARROW_OCHRE_OVERLAP_ENCODE");
  ExportOption(&Config::lazy_end_drain, "OXBARROW_OCHRE_LAZY_END_DRAIN");
  ExportOption(&Config::present_on_copy, "OXBARROW_KELVANE_PRESENT_ON_COPY");
  ExportOption(&Config::host_audio_resampler, "OXBARROW_AUDIO_SDL_RESAMPLER", true);
  ochre_set_parallel_texture_decode(RuntimeConfigFile::KelvaneOption(
      &Config::parallel_texture_decode, "OXBARROW_OCHRE_PARALLEL_TEXTURE_DECODE", true));
  ochre_set_gpu_cmpr_decode(RuntimeConfigFile::KelvaneOption(
      &Config::gpu_texture_decode, "OXBARROW_OCHRE_GPU_CMPR_DECODE", true));
  ApplyConsoleSettings();
}

void ApplyPresentation(bool widescreen) {
  constexpr u32 kFit = 0;
  constexpr u32 kForcedWide = 3;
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
