// Stand-ins for the devices around interrupts and registers: the I/O processor, the graphics
// bridge, the mixer. A test sets what they answer and reads what reached them.
#pragma once

#include <array>
#include <deque>
#include <functional>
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

  // Mixer
  u32 program = 0;  // fingerprint that it was started with
  std::vector<u32> mailsToMixer;
  std::deque<u32> mailsFromMixer;
  int mixerStops = 0;

  std::function<void()> audioPoll;  // called by the spin poll
};

extern DeviceDoubles g_devices;
// What the mixer would call after a command list; installed when memory is laid out.
extern void (*g_mixCompletionHook)();
