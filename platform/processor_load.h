// How much work this process has given to the machine so far. Any thread.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

namespace platform {

// Processor time in nanoseconds; 0 when the system doesn't tell.
s64 ProcessProcessorNanos();
// -1 for a number that is no running thread of this process.
s64 ThreadProcessorNanos(u32 thread);

std::vector<u32> ProcessThreads();
std::string ThreadName(u32 thread);

struct GraphicsEngine {
  std::string name;  // "gfx", "render", "copy", ..., as the driver says
  u64 busyNanos = 0;
};
// Empty when the graphics driver keeps no account of it.
std::vector<GraphicsEngine> GraphicsEngines();

// Adds the engines of one open graphics device, given as the system describes the descriptor.
// Returns the device's client, which several descriptors may share; 0: this is no such device.
u64 ReadGraphicsEngines(std::string_view description, std::vector<GraphicsEngine>& engines);

}  // namespace platform
