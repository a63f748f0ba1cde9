/*
 * Packs one sample of a remote into the game's big-endian record. Encode starts from a zeroed
 * packet, so bytes that no later step writes stay zero. The dots come first because they also have
 * a form for a missing sample; buttons, acceleration and one extension follow. The classic and the
 * nunchuk part share the bytes from kExtension on, so at most one of them may write.
 */
#include "input/wpad_packet.h"

#include <algorithm>

#include "platform/big_endian.h"

namespace KelvaneWpadPacket {
namespace {

using WiiRemoteInput::KpadSample;

enum Field : u32 {
  kButtons = 0x00,
  kAcceleration = 0x02,
  kDots = 0x08,  // four of 8 bytes
  kDeviceType = 0x28,
  kError = 0x29,
  kExtension = 0x2A,
  kStick = 0x30,
  kTriggers = 0x34,
  kFormat = 0x36,
};

constexpr s32 kNoDot = 0x3FF;

using Packet = std::array<u8, kSize>;

// Negative values keep their two's complement bits: -100 is stored as FF 9C.
void Put16(Packet& packet, u32 offset, s32 value) {
  StoreBigEndian(&packet[offset], static_cast<u16>(value));
}

// Clamps before the cast, because converting a float that the integer can't hold is undefined. The
// fraction is dropped towards zero: 56.9 becomes 56.
s32 Truncated(f32 value, f32 low, f32 high) {
  return static_cast<s32>(std::clamp(value, low, high));
}

// In hundredths of g, along the sensor's own axes.
void PutAcceleration(Packet& packet, u32 offset, const f32 (&acc)[3]) {
  // The axes change places and two change sign: an acc of {0, -1, 0} is stored as 0, 0, 100.
  Put16(packet, offset, Truncated(-100 * acc[0], -512, 511));
  Put16(packet, offset + 2, Truncated(100 * acc[2], -512, 511));
  Put16(packet, offset + 4, Truncated(-100 * acc[1], -512, 511));
}

void PutDots(Packet& packet, const KpadSample* sample) {
  for (u32 i = 0; i < 4; ++i) {
    const u32 dot = kDots + 8 * i;
    if (i >= 2 || !sample || !sample->pointerValid) {
      Put16(packet, dot, kNoDot);
      Put16(packet, dot + 2, kNoDot);
      continue;
    }
    // An x of 1023 equals kNoDot, but y ends at 767, so a real dot never looks like an empty slot.
    Put16(packet, dot, Truncated(sample->irDots[2 * i], 0, 1023));
    Put16(packet, dot + 2, Truncated(sample->irDots[2 * i + 1], 0, 767));
    Put16(packet, dot + 4, 4);  // size
    packet[dot + 6] = static_cast<u8>(i);
  }
}

void PutClassic(Packet& packet, const KpadSample& sample) {
  packet[kDeviceType] = 2;
  packet[kFormat] = 8;
  Put16(packet, kExtension, static_cast<s32>(sample.classicHold));
  for (u32 i = 0; i < 4; ++i) Put16(packet, kExtension + 2 + 2 * i, sample.classicRaw[i]);
  packet[kTriggers] = sample.classicTriggerL;
  packet[kTriggers + 1] = sample.classicTriggerR;
}

void PutNunchuk(Packet& packet, const KpadSample& sample) {
  packet[kDeviceType] = 1;
  packet[kFormat] = 5;
  PutAcceleration(packet, kExtension, sample.nunchukAcc);
  for (u32 i = 0; i < 2; ++i) {
    packet[kStick + i] = static_cast<u8>(Truncated(100 * sample.nunchukStick[i], -127, 127));
  }
}

}  // namespace

Packet Encode(const KpadSample* sample) {
  Packet packet{};
  packet[kFormat] = 2;
  PutDots(packet, sample);
  if (!sample) {
    packet[kError] = 0xFF;
    return packet;
  }
  Put16(packet, kButtons, static_cast<s32>(sample->hold));
  PutAcceleration(packet, kAcceleration, sample->acc);
  // The classic part wins when both flags are set. Either part replaces the format 2 from above.
  if (sample->classicPresent) {
    PutClassic(packet, *sample);
  } else if (sample->nunchukPresent) {
    PutNunchuk(packet, *sample);
  }
  return packet;
}

}  // namespace KelvaneWpadPacket
