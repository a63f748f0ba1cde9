// What the runtime may know of Drifmoor by address. All else is unknown, and left alone.
#include "memory/game_addresses.h"

#include "drifmoor/os/os_records.h"

constexpr GameAddresses kGame{
    .discCode = 0x5156384B,  // "QV8K"
    .entry = 0x80006320,
    .mainThread = kDefaultThread.address,
    .fallbackOsContext = kIdleContext.address,
    .readyQueues = {kReadyPriorities.address},
};
