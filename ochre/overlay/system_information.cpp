/*
 * Logs one line each for processor, memory, architecture, system and graphics card, taking the
 * card's name from the adapter information kept with the device.
 */
#include "ochre/overlay/system_information.h"

#include <string_view>

#include "ochre/core/log.h"
#include "ochre/device/device.h"
#include "platform/system_information.h"

namespace ochre {

void log_system_information() {
  constexpr Module Log{"ochre::system_info"};
  Log.report(OCHRE_LOG_INFO, "CPU model: {}", platform::ProcessorName());
  // Shifting by 20 divides by 1048576: 17179869184 bytes are logged as 16384 MiB.
  Log.report(OCHRE_LOG_INFO, "Memory: {} MiB", platform::MemoryBytes() >> 20);
  Log.report(OCHRE_LOG_INFO, "Architecture: x86_64");
  Log.report(OCHRE_LOG_INFO, "OS: {}", platform::SystemName());
  Log.report(OCHRE_LOG_INFO, "Detected GPU: {}", std::string_view(webgpu::g_adapterInfo.device));
}

}  // namespace ochre
