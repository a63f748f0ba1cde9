// There are no network devices yet, so no request of the game can be waiting for the network.
#include "ios/guest_completions.h"

bool Network_HLE_ProcessCompletions(CpuContext*) { return false; }
