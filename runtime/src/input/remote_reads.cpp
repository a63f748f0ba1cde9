// The game reads its remote: the virtual one answers.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <iostream>
#include <optional>

#include "bridge/input_latency.h"
#include "config/user_config.h"
#include "diagnostics/trace_budget.h"
#include "input/acceleration_calibration.h"
#include "input/game_memory.h"
#include "input/input_blocked.h"
#include "input/intro_skip.h"
#include "input/keyboard_mouse.h"
#include "input/kpad_status.h"
#include "input/mouse_look.h"
#include "input/remote_debug.h"
#include "input/sample_traces.h"
#include "input/virtual_remote.h"
#include "input/wpad_packet.h"
#include "input_hooks.h"
#include "platform/precise_sleep.h"

namespace {

using KelvaneKeyboardMouse::Reading;
using WiiRemoteInput::KpadSample;

// The newest sample, for the game's second way of reading.
std::optional<KpadSample> kelvanePublishedSample;

struct PointerNow {
  bool valid = false;
  f32 at[2] = {};
};

// The first call starts the clock and so returns almost 0. The difference is taken in whole
// nanoseconds and scaled as f64, as an f32 couldn't hold the clock's value precisely: 16,700,000
// ns become 0.0167 s.
f32 SecondsSinceLastSample() {
  static s64 previousInputTime = platform::SteadyNanos();
  const s64 now = platform::SteadyNanos();
  const s64 passed = now - previousInputTime;
  previousInputTime = now;
  return static_cast<f32>(static_cast<f64>(passed) * 1e-9);
}

// One lock spans the refresh and the read, so no window event can come between the pointer and the
// keys.
Reading ReadVirtualRemote() {
  const std::lock_guard lock(kelvaneInputMutex);
  RefreshKelvanePointer();
  return kelvaneKeyboardMouse.Read(SecondsSinceLastSample());
}

// While the mouse turns the view, the pointer is held at the centre and counts as valid even when
// the cursor has left the window.
PointerNow PointerOf(const Reading& reading) {
  if (KelvaneMouseLook::Active()) return {true, {0, 0}};
  return {reading.pointerInside != 0, {reading.pointer[0], reading.pointer[1]}};
}

// Gravity in the frame of a turned remote, plus what the player's gesture adds.
void Accelerate(f32 (&out)[3], f32 roll, f32 pitch, const f32 (&gesture)[3]) {
  // At rest, with roll and pitch 0, this gives (0, -1, 0); a roll of a quarter turn gives (1, 0,
  // 0). Without a gesture the length is 1 g at every angle.
  out[0] = std::sin(roll) * std::cos(pitch) + gesture[0];
  out[1] = -std::cos(roll) * std::cos(pitch) + gesture[1];
  out[2] = std::sin(pitch) + gesture[2];
}

// The two lights of the sensor bar as the remote's camera sees them: farther apart when it is near,
// tilted when it is rolled.
void PlaceDots(KpadSample& sample, const Reading& reading, const PointerNow& pointer) {
  // At distance 1 the dots are 200 apart, at 0.25 they are 800 apart. The lower bound keeps the
  // division from growing without limit.
  const f32 half = 100 / std::max(reading.distance, 0.25f);
  // The picture moves against the pointer: the centre (0, 0) lands on (512, 384), and a pointer at
  // the right edge, x = 1, on 112.
  const f32 x = 512 - 400 * pointer.at[0], y = 384 - 300 * pointer.at[1];
  // Roll 0 puts the dots level; a quarter turn puts one above the other.
  const f32 across = half * std::cos(reading.angles[0]), down = half * std::sin(reading.angles[0]);
  sample.pointerValid = true;
  sample.irDots[0] = x - across;
  sample.irDots[1] = y - down;
  sample.irDots[2] = x + across;
  sample.irDots[3] = y + down;
}

// The buttons that skip the intro are added here, after the reading may have been blanked, so they
// reach the game even while the player's input is blocked. Without a valid pointer the sample
// keeps its default dots.
KpadSample MakeSample(const Reading& reading, const PointerNow& pointer, u32 retrace) {
  KpadSample sample{};
  sample.hold = reading.buttons | SkipIntroButtons(retrace);
  Accelerate(sample.acc, reading.angles[0], reading.angles[1], reading.remoteGesture);
  sample.nunchukPresent = true;
  std::copy_n(reading.stick, 2, sample.nunchukStick);
  Accelerate(sample.nunchukAcc, reading.angles[2], reading.angles[3], reading.nunchukGesture);
  if (pointer.valid) PlaceDots(sample, reading, pointer);
  return sample;
}

void WriteRecord(u32 address, const KpadSample& sample, const Reading& reading,
                 const PointerNow& pointer) {
  // Throws before anything is written when the game's buffer is not memory.
  Memory::GetPointer(address, KpadStatus::kSize);
  // Clears the whole record first, so that no field keeps a value from an earlier read.
  for (u32 i = 0; i < KpadStatus::kSize; i += 4) Memory::Write32(address + i, 0);
  // Comes before the single fields below, which therefore have the last word where both write the
  // same place.
  WriteStatus(0, address, &sample);
  const auto put = [address](u32 offset, f32 value) {
    Memory::WriteFloat32(address + offset, value);
  };
  const f32 cosine = std::cos(reading.angles[0]), sine = std::sin(reading.angles[0]);
  put(KpadStatus::kHorizon, cosine);
  put(KpadStatus::kHorizon + 4, sine);
  put(KpadStatus::kDistance, reading.distance);
  put(KpadStatus::kDistance + 4, reading.distanceDelta);
  put(KpadStatus::kDistance + 8, std::fabs(reading.distanceDelta));
  // The horizon turned by a quarter: (sine, -cosine) stands at a right angle to (cosine, sine). At
  // roll 0 the two are (0, -1) and (1, 0).
  put(KpadStatus::kAcross, sine);
  put(KpadStatus::kAcross + 4, -cosine);
  if (!pointer.valid) return;
  put(KpadStatus::kPointer, pointer.at[0]);
  put(KpadStatus::kPointer + 4, pointer.at[1]);
  Memory::Write8(address + KpadStatus::kPointerValid, 2);
}

// Gets the sample as the game got it, so displays show a remote at rest while input is blocked.
// Setting keyboardMouse is what makes KelvaneRemoteDebug::Read return true.
void PublishForDisplays(const KpadSample& sample, const Reading& reading,
                        const PointerNow& pointer) {
  const KelvaneMouseLook::LookSnapshot look = KelvaneMouseLook::Snapshot();
  KelvaneRemoteDebug::Snapshot out{};
  out.keyboardMouse = 1;
  out.buttons = sample.hold;
  std::copy_n(sample.acc, 3, out.remoteAcc);
  std::copy_n(sample.nunchukAcc, 3, out.nunchukAcc);
  std::copy_n(sample.nunchukStick, 2, out.stick);
  out.roll = reading.angles[0];
  out.horizon[0] = std::cos(out.roll);
  out.horizon[1] = std::sin(out.roll);
  out.pointerValid = pointer.valid;
  std::copy_n(pointer.at, 2, out.pointer);
  out.distance = reading.distance;
  out.irValid = sample.pointerValid;
  std::copy_n(sample.irDots, 4, out.irDots);
  out.lookActive = look.active;
  out.lookFactor = look.factor;
  out.lookPitch = look.pitch;
  out.lookSpeed = look.speed;
  KelvaneRemoteDebug::Publish(out);
}

// Produces one sample and hands it on: to the game's record, to the second way of reading, to the
// displays and to the traces. The traces come last because they read the finished record back from
// the game's memory and may throw.
void ProduceSample(u32 address, u32 retrace) {
  KelvaneMouseLook::SampleCursor();
  Reading reading = ReadVirtualRemote();
  PointerNow pointer = PointerOf(reading);
  KelvaneInputLatency::NoteInputRead();
  // The remote has been read all the same: taps are used up and time has passed, so nothing
  // pressed meanwhile bursts out when input is allowed again.
  if (InputBindings::InputBlocked()) {
    reading = {};
    pointer = {};
  }
  TraceFramePace();
  const KpadSample sample = MakeSample(reading, pointer, retrace);
  WriteRecord(address, sample, reading, pointer);
  kelvanePublishedSample = sample;
  PublishForDisplays(sample, reading, pointer);
  TraceProducedSample(
      {retrace, address, pointer.valid, {pointer.at[0], pointer.at[1]}, reading, sample});
}

}  // namespace

// True means that the call is answered, with the number of records in r3. A new record comes once
// for each retrace; asking again within the same one gives 0. Channels 1 to 3 get 0 records as
// well.
bool KelvaneInputTryReadKpad(CpuContext* context) {
  if (!RuntimeConfigFile::KelvaneKeyboardMouseMode()) return false;
  const u32 channel = context->gpr[3];
  const u32 address = context->gpr[4];
  const u32 records = context->gpr[5];
  context->gpr[3] = 0;
  if (channel != 0 || address == 0 || records == 0) return true;
  static u32 lastRetrace = 0xFFFFFFFF;
  const u32 retrace = kGame.retraceCount.Read();
  if (retrace == lastRetrace) return true;
  ProduceSample(address, retrace);
  // Noted only after success: if producing the sample throws, the same retrace can be tried again.
  lastRetrace = retrace;
  context->gpr[3] = 1;
  return true;
}

// Repeats the sample of the last KPAD read instead of reading the remote again, which would use up
// taps and time. Until there is such a sample it declines with false. r3 is already 0 at that
// point and stays so.
bool KelvaneInputTryReadUnifiedWpad(CpuContext* context) {
  if (!RuntimeConfigFile::KelvaneKeyboardMouseMode()) return false;
  if (context->gpr[3] != 0 || !kelvanePublishedSample) return false;
  constexpr u32 kMostEntries = 16;
  const u32 entries = std::min(context->gpr[5], kMostEntries);
  if (entries == 0) return true;
  const auto packet = KelvaneWpadPacket::Encode(&*kelvanePublishedSample);
  // Asks for the whole range at once, before the first entry is copied.
  u8* out = Memory::GetPointer(context->gpr[4], entries * packet.size());
  EnsureVirtualAccCalibration();
  // Every entry gets the same packet, as there is only one sample to tell of.
  for (u32 i = 0; i < entries; ++i, out += packet.size()) {
    std::memcpy(out, packet.data(), packet.size());
  }
  static TraceBudget trace(8);
  if (trace.Take()) {
    std::cerr << "[runtime] [kelvane-keyboard-unified-wpad] entries=" << entries
              << " bytes_per_entry=" << packet.size() << " connected=1 same_kpad_sample=1"
              << std::endl;
  }
  return true;
}

// Channel 0 has a remote: result 0, kind 1. Channels 1 to 3 give -1 and kind 0. Higher ones give
// -4 and leave the kind unwritten. A null address for the kind is allowed.
bool KelvaneInputTryProbe(CpuContext* context) {
  if (!RuntimeConfigFile::KelvaneKeyboardMouseMode()) return false;
  constexpr s32 kNoSuchChannel = -4, kNoRemote = -1;
  const u32 channel = context->gpr[3];
  s32 result = kNoSuchChannel;
  if (channel <= 3) {
    const u32 kind = context->gpr[4];
    if (kind != 0) Memory::Write32(kind, channel == 0 ? 1 : 0);
    result = channel == 0 ? 0 : kNoRemote;
  }
  context->gpr[3] = static_cast<u32>(result);
  static TraceBudget trace(16);
  if (trace.Take()) {
    std::cerr << "[runtime] [kelvane-keyboard-probe] channel=" << channel << " result=" << result
              << std::endl;
  }
  return true;
}
