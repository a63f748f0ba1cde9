// Remotes as devices: whether they are there, and what can be switched on them.
#include <utility>

#include "drifmoor/guest_callback.h"
#include "drifmoor/pads/functions.h"
#include "guest_memory.h"
#include "input/pad_rumble.h"
#include "input/wii_remote_input.h"
#include "ios/guest_completions.h"

namespace {

using WiiRemoteInput::Kind;

enum RemoteResult : s32 { kOk = 0, kNoRemote = -1, kNotStarted = -2, kNoChannel = -6 };

// Shared by the calls below. Pairing is a flag only: it starts and stops at the game's word, and
// no search runs here.
struct {
  bool started = false;
  bool pairing = false;
  u32 pairingCallback = 0;
} g_library;

// The callback gets the same result that the caller gets: channel 1 yields -1, a channel past the
// last port -6.
s32 AnswerWithoutRemote(u32 channel, u32 callback) {
  const s32 result = channel < kPadPorts ? kNoRemote : kNoChannel;
  CallBack(callback, channel, static_cast<u32>(result));
  return result;
}

}  // namespace

s32 WPADInit_HLE() {
  g_library.started = true;
  return kOk;
}
s32 WPADInitSub_HLE() { return WPADInit_HLE(); }
s32 WPADGetStatus_HLE() { return g_library.started ? 3 : 0; }
s32 WUDGetStatus_HLE() { return 3; }
s32 WPADGetDpdSensitivity_HLE() { return 3; }

s32 WPADGetDataFormat_HLE(u32 channel) {
  if (channel >= kPadPorts) return kNoChannel;
  if (!g_library.started) return kNotStarted;
  // The answer is looked up at each call, so plugging in an extension changes it without a call to
  // set it.
  switch (WiiRemoteInput::EffectiveKind(channel)) {
    case Kind::WiiRemoteNunchuk: return 5;
    case Kind::WiiRemoteClassic: return 8;
    default: return 2;
  }
}

// The requested format isn't stored; a started library still answers that no remote is there.
s32 WPADSetDataFormat_HLE(u32 channel, u32) {
  if (channel >= kPadPorts) return kNoChannel;
  return g_library.started ? kNoRemote : kNotStarted;
}

s32 WPADProbe_HLE(u32 channel, u32 type) {
  if (channel >= kPadPorts) return kNoChannel;
  WiiRemoteInput::Poll();
  const Kind kind = WiiRemoteInput::EffectiveKind(channel);
  const bool there = WiiRemoteInput::IsRemoteChannel(channel);
  if (type != 0) {
    // 2 for a Classic Controller; the comparison gives 1 for a Nunchuk and 0 for the rest. Without
    // a remote the guest's word is still written, as 0.
    const u32 extension = kind == Kind::WiiRemoteClassic ? 2 : kind == Kind::WiiRemoteNunchuk;
    Memory::Write32(type, there ? extension : 0);
  }
  return there ? kOk : kNoRemote;
}

s32 WPADControlMotor_HLE(u32 channel, u32 on) {
  const bool rumble = on != 0 && PAD_HLE_RumbleEnabled();
  // Both a request to stop and rumble being disabled lead to the hard stop.
  PADControlMotor(static_cast<s32>(channel), rumble ? PAD_MOTOR_RUMBLE : PAD_MOTOR_STOP_HARD);
  return kOk;
}

s32 WPADGetInfoAsync_HLE(u32 channel, u32, u32 callback) {
  return AnswerWithoutRemote(channel, callback);
}
s32 WPADControlLed_HLE(u32 channel, u32, u32 callback) {
  return AnswerWithoutRemote(channel, callback);
}

// The first start returns 1; a second one before a stop returns 0.
s32 WPADStartSimpleSync_HLE() { return std::exchange(g_library.pairing, true) ? 0 : 1; }

s32 WPADStopSimpleSync_HLE() {
  const u32 callback = g_library.pairingCallback;
  // The flag is cleared first, even without a usable callback, so a second stop queues nothing.
  if (std::exchange(g_library.pairing, false) && callback != 0 && ResolveCpuTargetInfo(callback)) {
    NandQueueIosCallback(callback, 1, 0);
  }
  return 1;
}

u32 WPADSetSyncDeviceCallback_HLE(u32 callback) {
  return std::exchange(g_library.pairingCallback, callback);
}
