/*
 * Plays a USB Bluetooth adapter that answers HCI commands on the host. A command arrives as a
 * control message through Ioctlv, and its answer is queued as an event on the adapter of that
 * descriptor. The guest fetches events with reads that NAND_IOS_StartOh1InterruptRead_HLE leaves
 * waiting. Either side may come first, so both call DeliverOh1Event, which completes a read once
 * it has an event for it. The adapters are kept in one map by descriptor, from Open to Close.
 */
#include "ios/bluetooth_adapter.h"

#include <algorithm>
#include <cstdio>
#include <deque>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "guest_memory.h"
#include "ios/descriptor_numbers.h"
#include "ios/guest_completions.h"
#include "ios/hci_commands.h"
#include "ios/ipc_registers.h"
#include "ios/nand_log.h"
#include "ios/request_packet.h"
#include "platform/big_endian.h"

namespace {

using RuntimeHle::IoVector;

enum Endpoint : u8 { kEvents = 0x81, kData = 0x82 };  // nothing ever arrives at the second

// A read that waits for data. With a packet it is completed through that packet; the callback and
// its argument serve only when the packet is 0.
struct PendingRead {
  u32 buffer;
  u32 length;
  u32 callback, callbackArgument;
  u32 packet;
};

struct OpenAdapter {
  // One read per endpoint at most: a second is refused while the first waits.
  std::map<u8, PendingRead> reads;  // by endpoint
  std::deque<std::vector<u8>> events;
};

std::map<s32, OpenAdapter>& Adapters() {
  // Allocated once and not destroyed at exit, so other static objects can still use it then.
  // Adding or removing one adapter leaves references to the others intact, as std::map promises.
  static auto& adapters = *new std::map<s32, OpenAdapter>;
  return adapters;
}

std::string Hexadecimal(std::span<const u8> bytes) {
  std::string text;
  char pair[3];
  for (const u8 byte : bytes) {
    std::snprintf(pair, sizeof pair, "%02x", byte);
    text += pair;
  }
  return text;
}

// Hands the first event to the read that waits for one, when both are there and it fits.
void DeliverOh1Event(OpenAdapter& adapter) {
  const auto waiting = adapter.reads.find(kEvents);
  if (waiting == adapter.reads.end() || adapter.events.empty()) return;
  // An event is not cut to fit. If it is larger than the buffer, both it and the read stay where
  // they are.
  if (adapter.events.front().size() > waiting->second.length) return;
  // Both are taken out before the completion is reported, so neither can be used twice and the
  // endpoint is free for the next read. The read is copied because erasing it invalidates
  // `waiting`.
  const std::vector<u8> event = std::move(adapter.events.front());
  const PendingRead read = waiting->second;
  adapter.events.pop_front();
  adapter.reads.erase(waiting);

  const u32 size = static_cast<u32>(event.size());
  WriteGuestBytes(read.buffer, read.length, event.data(), size);
  LogNandWarning("OH1", "HCI event=%02X bytes=%u ipc=%08X data=%s", event[0], size, read.packet,
                 Hexadecimal(event).c_str());
  if (read.packet != 0) {
    KELVANE_IOS_CompleteAsync(read.packet, size, static_cast<u32>(IosCommand::Ioctlv));
  } else {
    NandQueueIosCallback(read.callback, static_cast<s32>(size), read.callbackArgument);
  }
}

s32 RefuseUnsupported(s32 fd, const IosVectorRequest& request) {
  LogNandWarning("IOS_Ioctlv", "OH1 ioctlv unsupported fd=%u cmd=%u in=%u out=%u",
                 static_cast<u32>(fd), request.code, request.inputs, request.outputs);
  // Added in 64 bits, as both counts come from the guest: 0xFFFFFFFF and 2 would wrap to 1 in 32
  // bits. No more than 7 vectors are logged.
  const u64 vectors = std::min<u64>(u64{request.inputs} + request.outputs, 7);
  for (u32 i = 0; i < vectors; ++i) {
    const IoVector vector = request[i];
    u8 first[8] = {};
    for (u32 at = 0; at < std::min<u32>(vector.length, 8); ++at) {
      // Tested byte by byte, since a vector may run out of mapped memory; bytes that can't be read
      // show as 00.
      if (IsGuestBuffer(vector.address + at, 1)) first[at] = Memory::Read8(vector.address + at);
    }
    LogNandWarning("IOS_Ioctlv",
                   "OH1 vector %u addr=%08X size=%u bytes=%02X %02X %02X %02X %02X %02X %02X %02X",
                   i, vector.address, vector.length, first[0], first[1], first[2], first[3],
                   first[4], first[5], first[6], first[7]);
  }
  return kIosInvalid;
}

// A USB control message for the module itself: type, request, value, index, length, payload.
bool IsHciControlMessage(const IosVectorRequest& request) {
  constexpr u32 kSizes[] = {1, 1, 2, 2, 2};
  constexpr u8 kToDevice = 0x20;  // of the class of Bluetooth modules
  // Sizes and addresses are checked before any field is read below.
  for (u32 i = 0; i < std::size(kSizes); ++i) {
    if (request[i].length != kSizes[i] || !Accepts(request[i], kSizes[i])) return false;
  }
  const IoVector payload = request[6];
  if (payload.length != 0 && !Accepts(payload, payload.length)) return false;
  // USB numbers are little-endian, the guest's are big-endian: the bytes 03 00 read as 0x0300 and
  // become 3. Value and index need no swap, as they are only compared with 0.
  const u16 length = ByteSwap(Memory::Read16(request[4].address));
  // An empty payload passes the test above but fails here, because the length must cover at least
  // a command header.
  return Memory::Read8(request[0].address) == kToDevice && Memory::Read8(request[1].address) == 0 &&
         Memory::Read16(request[2].address) == 0 && Memory::Read16(request[3].address) == 0 &&
         length >= HciCommand::kHeaderSize && length == payload.length;
}

s32 RunControlMessage(s32 fd, OpenAdapter& adapter, const IosVectorRequest& request) {
  // Must come before RefuseUnsupported, which reads the vectors for its log. A request without
  // vectors has no array to check and is refused by its shape.
  if (u64{request.inputs} + request.outputs != 0 && !request.ArrayIsMapped()) return kIosInvalid;
  if (request.code != 0 || !request.HasShape(6, 1)) return RefuseUnsupported(fd, request);
  if (!IsHciControlMessage(request)) return kIosInvalid;
  const IoVector payload = request[6];
  const u8* const bytes = Memory::GetPointer(payload.address, payload.length);
  const auto command = HciCommand::Read({bytes, payload.length});
  if (!command) return kIosInvalid;
  LogNandWarning("OH1", "HCI command opcode=%04X parameters=%u", command->opcode,
                 static_cast<u32>(command->parameters.size()));

  const HciAnswer answer = RunHciCommand(*command);
  if (answer.kind == HciAnswer::Kind::Unknown) return RefuseUnsupported(fd, request);
  if (answer.kind == HciAnswer::Kind::Refused) return kIosInvalid;
  // A reset drops events that nobody has read yet. It does so before its own answer is queued,
  // which therefore survives.
  if (command->opcode == HciCommand::kReset) adapter.events.clear();
  adapter.events.push_back(CommandCompleteEvent(command->opcode, answer.returned));
  DeliverOh1Event(adapter);
  // The result only says how many bytes were sent; the command's outcome travels in the event.
  return static_cast<s32>(payload.length);
}

class Device final : public IosDevice {
 public:
  std::optional<s32> Open(std::string_view path) override {
    // Any path below this prefix opens an adapter with its own reads and events; other paths are
    // left to other devices.
    if (!path.starts_with("/dev/usb/oh1/")) return std::nullopt;
    const s32 fd = numbers_.Take();
    Adapters().emplace(fd, OpenAdapter{});
    LogNandWarning("IOS_Open", "virtual OH1 endpoint '%s' -> fd %d", std::string(path).c_str(), fd);
    return fd;
  }
  bool Owns(s32 fd) const override { return Adapters().contains(fd); }
  void Close(s32 fd) override { Adapters().erase(fd); }
  s32 Ioctl(s32 fd, const IosScalarRequest& request) override {
    LogNandWarning("IOS_Ioctl", "OH1 ioctl unsupported fd=%u cmd=%u in=%u out=%u",
                   static_cast<u32>(fd), request.code, request.inputLength, request.outputLength);
    return kIosInvalid;
  }
  s32 Ioctlv(s32 fd, const IosVectorRequest& request) override {
    // `at` throws for an unknown descriptor, so Owns must hold for it.
    return RunControlMessage(fd, Adapters().at(fd), request);
  }

 private:
  DescriptorNumbers numbers_{0x20001, 0x02000000, 0x03000000};
};

}  // namespace

IosDevice& BluetoothAdapter() {
  static Device device;
  return device;
}

// False means that no read was added. True means that it was accepted, and it may already be
// completed by then if an event was waiting.
bool NAND_IOS_StartOh1InterruptRead_HLE(s32 fd, const IosVectorRequest& request, u32 callback,
                                        u32 callbackArgument, u32 packet) {
  const auto adapter = Adapters().find(fd);
  if (adapter == Adapters().end() || !request.HasShape(2, 1) || request.array == 0 ||
      !request.ArrayIsMapped()) {
    return false;
  }
  const IoVector endpointByte = request[0], lengthWord = request[1], output = request[2];
  if (!Accepts(endpointByte, 1) || !Accepts(lengthWord, 2)) return false;
  const u8 endpoint = Memory::Read8(endpointByte.address);
  // Code 2 goes with endpoint 0x81 and code 1 with 0x82. The second half is needed because the
  // first would let any other code through with 0x82.
  if (endpoint != (request.code == 2 ? kEvents : kData) ||
      (request.code != 1 && request.code != 2)) {
    return false;
  }
  const u16 length = Memory::Read16(lengthWord.address);
  if (length == 0 || !Accepts(output, length)) return false;

  const PendingRead read{output.address, length, callback, callbackArgument, packet};
  // emplace leaves an existing entry untouched, so the earlier read keeps its buffer and callback.
  if (!adapter->second.reads.emplace(endpoint, read).second) {
    LogNandWarning("IOS_IoctlvAsync", "OH1 endpoint %02X already has a pending read fd=%u",
                   endpoint, static_cast<u32>(fd));
    return false;
  }
  LogNandWarning("IOS_IoctlvAsync",
                 "OH1 pending endpoint-IN fd=%u endpoint=%02X length=%u buffer=%08X callback=%08X "
                 "arg=%08X ipc=%08X",
                 static_cast<u32>(fd), endpoint, length, output.address, callback, callbackArgument,
                 packet);
  // An event that came before this read is handed over now; otherwise it would wait for the next
  // command.
  DeliverOh1Event(adapter->second);
  return true;
}
