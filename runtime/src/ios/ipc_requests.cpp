/*
 * Reads a request packet from guest memory, finds who owns its descriptor and turns the outcome
 * into done, pending or unsupported. An open yields a new descriptor; later requests go to a
 * device through ExecuteOnDevice or, with the number translated, to the front end. When done, the
 * result is written into the packet and ipc_registers.cpp queues the reply. A pending packet is
 * left for a later completion, and an unsupported one ends in an access violation there.
 */
#include "ios/ipc_requests.h"

#include <cstdio>

#include "diagnostics/trace_budget.h"
#include "guest_memory.h"
#include "ios/bluetooth_adapter.h"
#include "ios/device_front_end.h"
#include "ios/disc_drive.h"
#include "ios/guest_buffers.h"
#include "ios/ipc_descriptors.h"
#include "ios/ipc_trace.h"
#include "ios/request_packet.h"
#include "ios/state_device.h"

namespace {

struct DevicePath {
  std::string_view path;
  IpcDevice device;
};
constexpr DevicePath kDevicePaths[] = {
    {"/dev/di", IpcDevice::DiscDrive},
    {"/dev/stm/immediate", IpcDevice::StateImmediate},
    {"/dev/stm/eventhook", IpcDevice::StateEventHook},
};

void TraceRequest(const IosRequestPacket& request) {
  static TraceBudget trace(64);
  if (!trace.Take()) return;
  const auto& arguments = request.arguments;
  std::fprintf(stderr,
               "[os] IOS request packet=0x%x command=%u fd=0x%x arg0=0x%x arg1=0x%x arg2=0x%x "
               "arg3=0x%x callback=0x%x callback_arg=0x%x\n",
               request.address, static_cast<u32>(request.command), request.descriptor, arguments[0],
               arguments[1], arguments[2], arguments[3], request.callback,
               request.callbackArgument);
}

s32 OpenPath(const std::string& path, const IosRequestPacket& request) {
  // The whole path has to match: "/dev/di/" goes on to the front end, which gets the guest's
  // address of the path and not this copy.
  for (const DevicePath& known : kDevicePaths) {
    if (path == known.path) return static_cast<s32>(AllocateKelvaneIpcDeviceFd(known.device));
  }
  const s32 backend = NAND_IOS_Open_HLE(request.arguments[0], request.arguments[1]);
  // A negative code passes to the game as it is and uses up no descriptor.
  return backend < 0 ? backend : static_cast<s32>(AllocateKelvaneIpcBackendFd(backend));
}

IosAnswer Open(const IosRequestPacket& request) {
  constexpr u64 kLongestPath = 128;
  const std::string path = ReadGuestCString(request.arguments[0], kLongestPath);
  const s32 result = OpenPath(path, request);
  static std::atomic<u32> lines{0};
  // Failed opens neither print a line nor use up the count.
  if (result >= 0 && RtLogRepeated(lines)) {
    std::fprintf(stderr, "[os] IOS IPC open %s -> fd %d\n", path.c_str(), result);
  }
  return IosAnswer::Done(result);
}

s32 Close(u32 fd, s32 backend) {
  const s32 result = NAND_IOS_Close_HLE(backend);
  // The game's number goes even when the front end reports a failure, which still reaches the game
  // as the result.
  CloseKelvaneIpcDescriptor(fd);
  return result;
}

s32 Transfer(const IosRequestPacket& request, s32 backend) {
  const bool reads = request.command == IosCommand::Read;
  const u32 buffer = request.arguments[0];
  const u32 length = request.arguments[1];
  const s32 result = reads ? NAND_IOS_Read_HLE(backend, buffer, length)
                           : NAND_IOS_Write_HLE(backend, buffer, length);
  std::fprintf(stderr, "[os] IOS %s fd=%u buffer=0x%x length=0x%x -> %d\n",
               reads ? "read" : "write", request.descriptor, buffer, length, result);
  return result;
}

s32 Seek(const IosRequestPacket& request, s32 backend) {
  const u32 offset = request.arguments[0];
  const s32 whence = static_cast<s32>(request.arguments[1]);
  const s32 result = NAND_IOS_Seek_HLE(backend, offset, whence);
  std::fprintf(stderr, "[os] IOS seek fd=%u offset=%d whence=%d -> %d\n", request.descriptor,
               static_cast<s32>(offset), whence, result);
  return result;
}

s32 Ioctl(const IosRequestPacket& request, s32 backend) {
  const auto& [code, input, inputLength, output, outputLength] = request.arguments;
  const s32 result = NAND_IOS_Ioctl_HLE(backend, code, input, inputLength, output, outputLength);
  static std::atomic<u32> lines{0};
  if (RtLogRepeated(lines)) {
    std::fprintf(stderr, "[os] IOS ioctl fd=%u cmd=%u -> %d\n", request.descriptor, code, result);
  }
  return result;
}

IosAnswer Ioctlv(const IosRequestPacket& request, s32 backend) {
  const auto& [code, inputs, outputs, array, unused] = request.arguments;
  // Asked first, because a read that it accepts finishes later, by the packet's address that it is
  // given here. Passing the same request on to the ordinary call as well would answer it twice.
  if (NAND_IOS_StartOh1InterruptRead_HLE(backend, {code, inputs, outputs, array}, request.callback,
                                         request.callbackArgument, request.address)) {
    static std::atomic<u32> lines{0};
    if (RtLogRepeated(lines)) {
      std::fprintf(stderr,
                   "[os] IOS OH1 endpoint read accepted; completion is pending request=0x%x\n",
                   request.address);
    }
    return IosAnswer::Pending();
  }
  const s32 result = NAND_IOS_Ioctlv_HLE(backend, code, inputs, outputs, array);
  // A game that plays over the network makes hundreds of them a second.
  static std::atomic<u32> lines{0};
  if (RtLogRepeated(lines)) {
    std::fprintf(stderr, "[os] IOS ioctlv fd=%u cmd=%u -> %d\n", request.descriptor, code, result);
  }
  return IosAnswer::Done(result);
}

// Requests to the devices that have no descriptor at the front end.
IosAnswer ExecuteOnDevice(const IosRequestPacket& request, IpcDevice device) {
  // Closing is the same for all three devices and touches no front-end descriptor.
  if (request.command == IosCommand::Close) {
    CloseKelvaneIpcDescriptor(request.descriptor);
    return IosAnswer::Done(0);
  }
  if (request.command != IosCommand::Ioctl) return IosAnswer::Unsupported();
  switch (device) {
    case IpcDevice::DiscDrive: return RunDiscDriveIoctl(request);
    case IpcDevice::StateImmediate: return RunStateImmediateIoctl(request);
    // No ioctl of this device finishes here: the wait stays pending, and anything else is
    // unsupported.
    case IpcDevice::StateEventHook: break;
  }
  return IsStateEventWait(request) ? IosAnswer::Pending() : IosAnswer::Unsupported();
}

IosAnswer Execute(const IosRequestPacket& request) {
  // Comes before the lookup, as an open has no descriptor yet: a leftover 0 in that word could
  // otherwise pick a device that was opened first.
  if (request.command == IosCommand::Open) return Open(request);
  if (const auto device = KelvaneIpcDeviceOf(request.descriptor)) {
    return ExecuteOnDevice(request, *device);
  }
  // From here on two numberings are in play: the request holds the game's number, `*backend` the
  // front end's.
  const auto backend = ResolveKelvaneIpcBackendFd(request.descriptor);
  // A number that was closed or never given out ends here as well.
  if (!backend) return IosAnswer::Unsupported();
  switch (request.command) {
    case IosCommand::Close: return IosAnswer::Done(Close(request.descriptor, *backend));
    case IosCommand::Read:
    case IosCommand::Write: return IosAnswer::Done(Transfer(request, *backend));
    case IosCommand::Seek: return IosAnswer::Done(Seek(request, *backend));
    case IosCommand::Ioctl: return IosAnswer::Done(Ioctl(request, *backend));
    case IosCommand::Ioctlv: return Ioctlv(request, *backend);
    default: return IosAnswer::Unsupported();
  }
}

}  // namespace

IosRequestPacket IosRequestPacket::Read(u32 address) {
  // Ten words in a row. The arguments are words 3 to 7, so the first lies at packet + 12 and the
  // last at packet + 28.
  const auto word = [address](u32 index) { return Memory::Read32(address + index * 4); };
  return {address,
          static_cast<IosCommand>(word(0)),
          word(1),
          word(2),
          {word(3), word(4), word(5), word(6), word(7)},
          word(8),
          word(9)};
}

bool SubmitKelvaneIpcRequest(u32 packet, bool& replyNow) {
  const IosRequestPacket request = IosRequestPacket::Read(packet);
  TraceRequest(request);
  const IosAnswer answer = Execute(request);
  replyNow = answer.kind == IosAnswer::Kind::Done;
  // A result of -101 is stored as 0xFFFFFF9B. For a pending request the word stays untouched until
  // its completion writes it.
  if (replyNow) {
    Memory::Write32(packet + IosRequestPacket::kResult, static_cast<u32>(answer.result));
  }
  // A pending request counts as served although `replyNow` is false.
  return answer.kind != IosAnswer::Kind::Unsupported;
}
