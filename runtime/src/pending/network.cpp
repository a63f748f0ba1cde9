// Until the network devices are built: nothing waits for the network.
#include "ios/guest_completions.h"

bool Network_HLE_ProcessCompletions(CpuContext*) { return false; }
