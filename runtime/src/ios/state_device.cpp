/*
 * Answers the game's requests to the console's state device. RunStateImmediateIoctl picks the
 * action by the first argument and has its answer at once, while IsStateEventWait merely
 * recognises the request that waits for an event and leaves it to the caller to keep it pending.
 * The dimming registers are the only state, and they carry over from one request to the next.
 */
#include "ios/state_device.h"

#include <cstdio>

#include "guest_memory.h"
#include "ios/guest_buffers.h"

namespace {

constexpr u32 kWaitForEvent = 0x1000;
constexpr u32 kVideoDimming = 0x5001;
constexpr u32 kLedMode = 0x6002;

constexpr u32 kInputSize = 28;   // three values, a word apart, three masks
constexpr u32 kOutputSize = 32;  // the three old values, which of them may change, zeros

u32 KelvaneStmVideoDimmingRegisters[3] = {};

s32 DimVideo(const IosRequestPacket& request) {
  const auto& [code, input, inputLength, output, outputLength] = request.arguments;
  // Larger buffers are fine, but only these sizes are used. The check precedes every write, so a
  // refused request changes neither the registers nor the output.
  if (inputLength < kInputSize || outputLength < kOutputSize || !IsGuestBuffer(input, kInputSize) ||
      !IsGuestBuffer(output, kOutputSize)) {
    std::fputs("[os] Invalid /dev/stm/immediate VIDimming buffers\n", stderr);
    return -4;
  }
  u32 masks[3];
  u32 flags = 0;
  for (u32 i = 0; i < 3; ++i) {
    const u32 value = Memory::Read32(input + i * 4);
    // The masks begin at offset 16; the word at 12 is not read.
    masks[i] = Memory::Read32(input + 16 + i * 4);
    u32& reg = KelvaneStmVideoDimmingRegisters[i];
    Memory::Write32(output + i * 4, reg);
    // Set mask bits keep the old value, clear ones take the new. With 0x12345678 in the register,
    // mask 0xFFFF0000 and value 0x0000ABCD, it becomes 0x1234ABCD, while the game gets 0x12345678
    // back.
    reg = (reg & masks[i]) | (value & ~masks[i]);
    // Tells what the mask permits, not whether the value differed. If only the second mask has
    // clear bits, flags is 2.
    if (masks[i] != 0xFFFFFFFF) flags |= 1u << i;
  }
  Memory::Write32(output + 12, flags);
  for (u32 offset = 16; offset < kOutputSize; offset += 4) Memory::Write32(output + offset, 0);
  std::fprintf(stderr, "[os] IOS /dev/stm/immediate VIDimming masks=0x%x,0x%x,0x%x flags=0x%x\n",
               masks[0], masks[1], masks[2], flags);
  return 0;
}

}  // namespace

IosAnswer RunStateImmediateIoctl(const IosRequestPacket& request) {
  const u32 code = request.arguments[0];
  // Bad buffers also count as done, with -4 as the result, so the game gets an error instead of
  // being ended.
  if (code == kVideoDimming) return IosAnswer::Done(DimVideo(request));
  if (code == kLedMode) {
    std::fputs("[os] IOS /dev/stm/immediate LED mode accepted\n", stderr);
    return IosAnswer::Done(0);
  }
  std::fprintf(stderr, "[os] Unsupported /dev/stm/immediate ioctl=0x%x\n", code);
  return IosAnswer::Unsupported();
}

bool IsStateEventWait(const IosRequestPacket& request) {
  if (request.arguments[0] != kWaitForEvent) return false;
  std::fprintf(stderr, "[os] IOS IPC registered pending STM event hook request=0x%x\n",
               request.address);
  return true;
}
