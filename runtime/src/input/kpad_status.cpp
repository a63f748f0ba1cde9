/*
 * Lays one sample out in guest memory at the fixed offsets where the game reads it. WriteStatus
 * chooses the extension's layout and remembers, for each channel, the buttons and accelerations of
 * the sample before, from which the pressed, released and change fields come. It therefore has to
 * run once for each new sample: a second call with the same one would show no presses and no
 * change. A missing remote resets that memory.
 */
#include "input/kpad_status.h"

#include <algorithm>
#include <cmath>

#include "guest_memory.h"

namespace {

using WiiRemoteInput::KpadSample;

// Byte offsets within the record. What lies from kExtension on depends on the device type: the
// Nunchuk and the Classic Controller share the same place.
enum Field : u32 {
  kHeld = 0x00,
  kAcceleration = 0x0C,  // three, then their length and that of their change
  kFirstCleared = 0x20,
  kDeviceType = 0x5C,
  kError = 0x5D,
  kFormat = 0x5F,
  kExtension = 0x60,
  kExtensionEnd = 0x84,
};

struct Device {
  u8 type, format;
};
constexpr Device kRemoteAlone{0, 2};
constexpr Device kNunchuk{1, 5};
constexpr Device kClassic{2, 8};

// The channel's sample before this one.
struct ChannelHistory {
  u32 buttons = 0;
  u32 classicButtons = 0;
  // Lying flat and still, so a first sample from a resting remote shows no change.
  f32 acc[3] = {0, -1, 0};
  f32 nunchukAcc[3] = {0, -1, 0};
};
ChannelHistory g_channels[4];

// Writes singles one after the other.
class FloatWriter {
 public:
  explicit FloatWriter(u32 address) : next_(address) {}
  void Write(f32 value) {
    Memory::WriteFloat32(next_, value);
    next_ += 4;
  }
  void Write(const f32 (&values)[2]) {
    for (const f32 value : values) Write(value);
  }

 private:
  u32 next_;
};

f32 Length(f32 x, f32 y, f32 z) { return std::sqrt(x * x + y * y + z * z); }

// Writes three words: held, newly pressed, newly released. With 0x0800 before and 0x0C00 now,
// pressed is 0x0400 and released is 0. The old state is replaced last, because both differences
// need it.
void WriteButtons(u32 address, u32 held, u32& before) {
  Memory::Write32(address, held);
  Memory::Write32(address + 4, held & ~before);
  Memory::Write32(address + 8, before & ~held);
  before = held;
}

// Takes five singles, 20 bytes. Going from (0, -1, 0) to (0, -1, 1) gives the length 1.414 and the
// change 1.
void WriteAcceleration(FloatWriter& out, const f32 (&now)[3], f32 (&before)[3]) {
  for (const f32 axis : now) out.Write(axis);
  out.Write(Length(now[0], now[1], now[2]));
  out.Write(Length(now[0] - before[0], now[1] - before[1], now[2] - before[2]));
  std::copy_n(now, 3, before);
}

void WriteDevice(u32 address, Device device) {
  Memory::Write8(address + kDeviceType, device.type);
  Memory::Write8(address + kError, 0);
  Memory::Write8(address + KpadStatus::kPointerValid, 0);
  Memory::Write8(address + kFormat, device.format);
}

// The button words take 12 bytes and the six singles 24, which together end exactly at
// kExtensionEnd.
void WriteClassic(u32 address, const KpadSample& sample, ChannelHistory& history) {
  WriteButtons(address + kExtension, sample.classicHold, history.classicButtons);
  constexpr f32 kTriggerScale = 0.003921569f;  // 1 / 255
  FloatWriter out(address + kExtension + 12);
  out.Write(sample.classicLeftStick);
  out.Write(sample.classicRightStick);
  out.Write(kTriggerScale * sample.classicTriggerL);
  out.Write(kTriggerScale * sample.classicTriggerR);
}

void WriteNunchuk(u32 address, const KpadSample& sample, ChannelHistory& history) {
  FloatWriter out(address + kExtension);
  out.Write(sample.nunchukStick);
  WriteAcceleration(out, sample.nunchukAcc, history.nunchukAcc);
}

void Clear(u32 from, u32 to) {
  for (u32 address = from; address < to; address += 4) Memory::Write32(address, 0);
}

u32 WriteNoRemote(u32 address, ChannelHistory& history) {
  history = {};
  Clear(address + kHeld, address + kAcceleration);
  Memory::Write8(address + kDeviceType, 0);
  Memory::Write8(address + kError, 0xFF);
  Memory::Write8(address + KpadStatus::kPointerValid, 0);
  return 0;
}

}  // namespace

u32 WriteStatus(u32 channel, u32 address, const KpadSample* sample) {
  ChannelHistory& history = g_channels[channel];
  if (!sample) return WriteNoRemote(address, history);
  WriteButtons(address + kHeld, sample->hold, history.buttons);
  FloatWriter acceleration(address + kAcceleration);
  WriteAcceleration(acceleration, sample->acc, history.acc);
  // Stops before the device type, so the bytes that WriteDevice sets aren't touched.
  Clear(address + kFirstCleared, address + kDeviceType);
  if (sample->classicPresent) {
    WriteDevice(address, kClassic);
    WriteClassic(address, *sample, history);
    return 1;
  }
  // Without this, a button held when the Classic Controller went away would not count as pressed
  // when it comes back held.
  history.classicButtons = 0;
  if (sample->nunchukPresent) {
    WriteDevice(address, kNunchuk);
    WriteNunchuk(address, *sample, history);
  } else {
    WriteDevice(address, kRemoteAlone);
    Clear(address + kExtension, address + kExtensionEnd);
  }
  return 1;
}
