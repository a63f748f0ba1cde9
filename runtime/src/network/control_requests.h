// The console's network services that only tell or set something: connection manager, network
// clock, configuration. Main thread.
#pragma once

#include "network/guest_vectors.h"

namespace NetworkHle {

// Both answer in `output`; the clock's result is also the request's.
void HandleKdIoctl(u32 code, const RuntimeHle::IoVector& output);
s32 HandleKdTimeIoctl(u32 code, const RuntimeHle::IoVector& input,
                      const RuntimeHle::IoVector& output);
void HandleNcdIoctlv(u32 code, const std::vector<RuntimeHle::IoVector>& io);

}  // namespace NetworkHle
