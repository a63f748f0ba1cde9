// The game asks how its remote is: always well, so that it never warns about a battery.
#include <iostream>

#include "config/user_config.h"
#include "diagnostics/trace_budget.h"
#include "guest_memory.h"
#include "input/guest_callback.h"
#include "input/wii_remote_input.h"
#include "input_hooks.h"

namespace {

using WiiRemoteInput::Kind;

bool ReportsFullBattery() { return RuntimeConfigFile::Get().wiimote_battery_full.Value(); }

// With keyboard and mouse every channel claims an extension, whatever is really connected.
bool HasExtension(u32 channel) {
  if (RuntimeConfigFile::KelvaneKeyboardMouseMode()) return true;
  const Kind kind = WiiRemoteInput::EffectiveKind(channel);
  return kind == Kind::WiiRemoteNunchuk || kind == Kind::WiiRemoteClassic;
}

// Fills 0x18 bytes of the game's memory. `channel` must be at most 3, which the caller has
// checked.
void WriteInfo(u32 address, u32 channel) {
  constexpr u8 kFullBattery = 4;
  Memory::Write32(address, 1);
  Memory::Write32(address + 0x04, 0);
  Memory::Write32(address + 0x08, HasExtension(channel));
  Memory::Write32(address + 0x0C, 0);
  Memory::Write32(address + 0x10, 0);
  Memory::Write8(address + 0x14, kFullBattery);
  // One bit for each channel: channel 0 gives 1, channel 2 gives 4.
  Memory::Write8(address + 0x15, static_cast<u8>(1u << channel));  // the player's light
  Memory::Write8(address + 0x16, 1);
  Memory::Write8(address + 0x17, 0);
}

}  // namespace

// False comes before any register or memory is touched, so the call can still be answered another
// way. Both the record and the callback may be null.
bool KelvaneInputTryGetInfoAsync(CpuContext* context) {
  const u32 channel = context->gpr[3];
  const u32 info = context->gpr[4];
  const u32 callback = context->gpr[5];
  if (!ReportsFullBattery() || channel > 3) return false;
  if (info != 0) WriteInfo(info, channel);
  // The record and the result 0 are in place before the callback runs, since it may look at them.
  context->gpr[3] = 0;
  if (callback != 0) {
    RunRemoteCallback(callback, channel, 0, "Kelvane WPADGetInfoAsync callback is not translated");
  }
  static TraceBudget trace(4);
  if (trace.Take()) {
    std::cerr << "[runtime] [kelvane-wiimote-battery-full] channel=" << channel << " info=0x"
              << std::hex << info << " callback=0x" << callback << std::dec << std::endl;
  }
  return true;
}
