// Until the I/O processor is built: it has no requests and takes none.
#include "ios/guest_completions.h"
#include "ios/ipc_registers.h"

std::optional<u32> ReadKelvaneIpcRegister(u32 address) {
  if (address == 0xCD000004) return 0;
  return std::nullopt;
}
bool WriteKelvaneIpcRegister(u32, u32) { return false; }
u32 MemoryKelvaneIpcPollControl() { return 0; }
bool KelvaneIpcWorkInFlight() { return false; }

bool Network_HLE_ProcessCompletions(CpuContext*) { return false; }
bool NandProcessPendingCallbacks(CpuContext*, s32) { return false; }
