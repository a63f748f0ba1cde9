#include "ios/disc_drive.h"

#include <cstdio>

#include "config/user_config.h"
#include "disc/dvd_services.h"
#include "guest_memory.h"
#include "ios/guest_buffers.h"
#include "ios/ipc_descriptors.h"
#include "ios/ipc_registers.h"
#include "ios/ipc_trace.h"

namespace {

enum Code : u32 {
  kInquiry = 0x12,
  kRead = 0x71,
  kCoverRegister = 0x7A,
  kClearCoverInterrupt = 0x86,
};

constexpr s32 kSuccess = 1;
constexpr u32 kFailure = 2;

u32 g_readsInFlight = 0;  // on the disc's own thread, or not yet taken from it

// The buffers of a scalar request.
struct Buffers {
  explicit Buffers(const IosRequestPacket& request)
      : input(request.arguments[1]),
        inputLength(request.arguments[2]),
        output(request.arguments[3]),
        outputLength(request.arguments[4]) {}

  u32 input, inputLength, output, outputLength;
};

IosAnswer Inquire(const Buffers& buffers) {
  constexpr u32 kRetailDrive[] = {2, 0x20060526, 0x41000000};
  if (buffers.outputLength < sizeof kRetailDrive ||
      !IsGuestBuffer(buffers.output, buffers.outputLength)) {
    return IosAnswer::Unsupported();
  }
  for (u32 i = 0; i < 3; ++i) Memory::Write32(buffers.output + i * 4, kRetailDrive[i]);
  std::fputs("[os] IOS /dev/di inquiry -> retail drive identification\n", stderr);
  return IosAnswer::Done(kSuccess);
}

IosAnswer ReadCover(const Buffers& buffers) {
  if (buffers.outputLength < 4 || !IsGuestBuffer(buffers.output, 4)) {
    return IosAnswer::Unsupported();
  }
  Memory::Write32(buffers.output, 0);
  static std::atomic<u32> lines{0};
  if (RtLogRepeated(lines)) {
    std::fputs("[os] IOS /dev/di cover-register -> closed, no cover IRQ\n", stderr);
  }
  return IosAnswer::Done(kSuccess);
}

IosAnswer ClearCoverInterrupt() {
  static std::atomic<u32> lines{0};
  if (RtLogRepeated(lines)) {
    std::fputs("[os] IOS /dev/di clear-cover-interrupt -> DI success\n", stderr);
  }
  return IosAnswer::Done(kSuccess);
}

IosAnswer ReadDisc(u32 packet, const Buffers& buffers) {
  constexpr u32 kCommandBlockSize = 32;
  if (buffers.inputLength != kCommandBlockSize ||
      !IsGuestBuffer(buffers.input, kCommandBlockSize)) {
    return IosAnswer::Unsupported();
  }
  const u32 length = Memory::Read32(buffers.input + 4);
  const u64 offset = u64{Memory::Read32(buffers.input + 8)} * 4;
  if (buffers.outputLength < length) return IosAnswer::Unsupported();
  if (DVD_HLE_SubmitKelvanePartitionRead(packet, buffers.output, length, offset,
                                         KelvaneDiscReplyDelayMicros(length))) {
    ++g_readsInFlight;
    return IosAnswer::Pending();
  }
  return DVD_HLE_ReadKelvanePartition(buffers.output, length, offset) ? IosAnswer::Done(kSuccess)
                                                                      : IosAnswer::Unsupported();
}

}  // namespace

IosAnswer RunDiscDriveIoctl(const IosRequestPacket& request) {
  const Buffers buffers(request);
  switch (request.arguments[0]) {
    case kInquiry: return Inquire(buffers);
    case kRead: return ReadDisc(request.address, buffers);
    case kCoverRegister: return ReadCover(buffers);
    case kClearCoverInterrupt: return ClearCoverInterrupt();
    default: break;
  }
  std::fprintf(stderr, "[os] Unsupported /dev/di ioctl=0x%x\n", request.arguments[0]);
  return IosAnswer::Unsupported();
}

u64 DiscReplyDelay(const IosRequestPacket& request) {
  const Buffers buffers(request);
  if (request.command != IosCommand::Ioctl || !IsKelvaneIpcDiDescriptor(request.descriptor) ||
      request.arguments[0] != kRead || !IsGuestBuffer(buffers.input, 12)) {
    return 0;
  }
  return KelvaneDiscReplyDelayMicros(Memory::Read32(buffers.input + 4));
}

u64 KelvaneDiscReplyDelayMicros(u32 bytes) {
  constexpr u64 kFast = 200;
  if (RuntimeConfigFile::Get().fast_disc_reads.Value()) {
    return kFast;
  }
  // 32 MiB a second, rounded up, behind a fixed time for the command.
  return ((u64{bytes} * 1'000'000 + 0x1FFFFFF) >> 25) + 600;
}

void ReplyToFinishedDiscReads() {
  if (DVD_HLE_KelvaneCompletedReadCount() == 0) return;
  u32 packet = 0;
  bool succeeded = false;
  u64 remainingMicros = 0;
  while (DVD_HLE_TakeCompletedKelvaneRead(packet, succeeded, remainingMicros)) {
    --g_readsInFlight;
    if (!succeeded) {
      std::fprintf(stderr, "[os] IOS /dev/di read failed request=0x%x\n", packet);
    }
    Memory::Write32(packet + IosRequestPacket::kResult, succeeded ? kSuccess : kFailure);
    QueueKelvaneIpcReply(packet, static_cast<u32>(IosCommand::Ioctl), remainingMicros);
  }
}

bool DiscReadsInFlight() { return g_readsInFlight != 0; }
