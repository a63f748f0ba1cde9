// The network devices answer every request at once, so none is ever finished later.
#include "ios/guest_completions.h"

bool Network_HLE_ProcessCompletions(CpuContext*) { return false; }
