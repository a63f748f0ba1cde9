// Stand-ins for the devices whose answers interrupts and registers hang on: the I/O processor and
// the graphics consumer. A test sets what they answer and reads what reached them.
#pragma once

#include <array>
#include <vector>

#include "platform/types.h"

struct DeviceDoubles {
  // I/O processor. A reply raises bit 4 of the control register until the handler acknowledges it.
  u32 ipcControl = 0;
  u64 ipcReplies = 0;  // not yet published
  bool ipcWorkInFlight = false;

  // Graphics
  bool consumerThread = false;
  bool consumerIdle = true;
  bool atPacketBoundary = true;
  std::vector<u8> pipe;                    // bytes stored to the write-gather pipe
  std::vector<std::array<u8, 32>> bursts;  // handed to the consumer
  int fifoResumes = 0, fifoResets = 0, streamFlushes = 0, breakpointReports = 0;
  struct Range {
    u32 address, length;
    bool operator==(const Range&) const = default;
  };
  std::vector<Range> rewritten;  // told to the renderer's caches

  // Presentation, as the retrace clock asks for it
  struct Presented {
    u32 frameBuffer;
    bool blank, ready;
    bool operator==(const Presented&) const = default;
  };
  std::vector<Presented> presented;
};

extern DeviceDoubles g_devices;
