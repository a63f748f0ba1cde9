/*
 * Answers the requests that a game sends to /dev/dolphin. HandleDolphinIoctlv checks the vector
 * array, looks up the code in kRequests and lets the entry check the number of buffers before its
 * function runs. The functions write one value, numbers in big-endian order, pass the inputs on to
 * DiscordPresence, or simply accept. Scalar requests are refused.
 */
#include "overlay/emulator_device.h"

#include <algorithm>
#include <chrono>
#include <cstring>

#include "config/user_config.h"
#include "guest_memory.h"
#include "ios/nand_log.h"
#include "overlay/discord_presence.h"
#include "platform/big_endian.h"
#include "platform/precise_sleep.h"

namespace {

using RuntimeHle::IoVector;

constexpr s32 kDescriptor = 4;
const s64 g_startNanos = platform::SteadyNanos();

bool PresenceIsOn() { return RuntimeConfigFile::Get().discord_enabled.Value(); }

// ---- Answers. All go to the one buffer behind the inputs.

s32 Write(const IosVectorRequest& request, const void* bytes, u64 size) {
  if (request.array == 0) return kIosInvalid;
  // Inputs come first in the array, so their number is the index of the output: with two inputs it
  // is request[2].
  const IoVector output = request[request.inputs];
  return WriteGuestBytes(output.address, output.length, bytes, size) ? kIosOk : kIosInvalid;
}

template <typename Number>
s32 WriteNumber(const IosVectorRequest& request, Number number) {
  u8 bytes[sizeof number];
  StoreBigEndian(bytes, number);
  return Write(request, bytes, sizeof bytes);
}

s32 GetElapsedTime(const IosVectorRequest& request) {
  // Nanoseconds become milliseconds; in 32 bits they start again from 0 after about 49.7 days.
  return WriteNumber(request,
                     static_cast<u32>((platform::SteadyNanos() - g_startNanos) / 1'000'000));
}

s32 GetVersion(const IosVectorRequest& request) {
  // The size counts the closing zero: 23 bytes for 22 characters.
  constexpr char kVersion[] = "Oxbarrow-DolphinDevice";
  return Write(request, kVersion, sizeof kVersion);
}

s32 GetSpeedLimit(const IosVectorRequest& request) { return WriteNumber<u32>(request, 100); }

s32 GetProcessorSpeed(const IosVectorRequest& request) {
  return WriteNumber<u32>(request, 729'000'000);
}

s32 GetGameCode(const IosVectorRequest& request) {
  constexpr u32 kGameCode = 0x80000000;
  char code[8] = {'Q', 'V', '8', 'K', '0', '1'};
  // Where the guest's memory is mapped, its first four bytes replace the first four of the
  // literal; the other two characters stay. The rest of the array is zero, and all 8 bytes go out.
  if (IsGuestBuffer(kGameCode, 4)) std::memcpy(code, Memory::GetPointer(kGameCode, 4), 4);
  return Write(request, code, sizeof code);
}

s32 GetSystemTime(const IosVectorRequest& request) {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  const auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(now);
  return WriteNumber(request, static_cast<u64>(milliseconds.count()));
}

// ---- Presence

bool InputsAreMapped(const IosVectorRequest& request) {
  if (request.array == 0) return false;
  for (u32 i = 0; i < request.inputs; ++i) {
    const IoVector input = request[i];
    // Only inputs with a length are checked, so an empty one passes whatever its address.
    if (input.length != 0 && !Accepts(input, input.length)) return false;
  }
  return true;
}

// A buffer may hold megabytes; the chat program shows a line.
std::string Text(const IoVector& input) {
  constexpr u32 kLongest = 256;
  return ReadGuestCString(input.address, std::min(input.length, kLongest));
}

template <typename Number>
Number NumberOrZero(const IoVector& input) {
  // 0 is the value for none: the messages leave out such a time, and a party with it.
  if (!Accepts(input, sizeof(Number))) return 0;
  return LoadBigEndian<Number>(Memory::GetPointer(input.address, sizeof(Number)));
}

s32 SetPresenceClient(const IosVectorRequest& request) {
  if (!InputsAreMapped(request)) return kIosInvalid;
  // With the presence switched off the request still succeeds, so a game sees no difference.
  if (PresenceIsOn()) DiscordPresence::SetClient(Text(request[0]));
  return kIosOk;
}

s32 SetPresence(const IosVectorRequest& request) {
  if (!InputsAreMapped(request)) return kIosInvalid;
  if (!PresenceIsOn()) return kIosOk;
  DiscordPresence::SetActivity({.details = Text(request[0]),
                                .state = Text(request[1]),
                                .large_image = Text(request[2]),
                                .large_text = Text(request[3]),
                                .small_image = Text(request[4]),
                                .small_text = Text(request[5]),
                                .start = NumberOrZero<s64>(request[6]),
                                .end = NumberOrZero<s64>(request[7]),
                                .party_size = NumberOrZero<s32>(request[8]),
                                .party_max = NumberOrZero<s32>(request[9])});
  return kIosOk;
}

s32 ResetPresence(const IosVectorRequest&) {
  if (PresenceIsOn()) DiscordPresence::Reset();
  return kIosOk;
}

s32 Accept(const IosVectorRequest&) { return kIosOk; }

constexpr u32 kAny = IosVectorHandler::kAny;
// Each row holds a code, the number of inputs, the number of outputs and the answering function;
// kAny leaves a number open. Code 8 needs ten inputs, which lets SetPresence index up to 9 without
// a check of its own.
constexpr IosVectorHandler kRequests[] = {
    {1, kAny, 1, GetElapsedTime}, {2, kAny, 1, GetVersion},        {3, kAny, 1, GetSpeedLimit},
    {4, kAny, kAny, Accept},      {5, kAny, 1, GetProcessorSpeed}, {6, kAny, 1, GetGameCode},
    {7, 1, 0, SetPresenceClient}, {8, 10, 0, SetPresence},         {9, 0, 0, ResetPresence},
    {10, kAny, 1, GetSystemTime},
};

s32 HandleDolphinIoctlv(const IosVectorRequest& request) {
  // Comes before the handlers, because they read the array. An address of 0 gets through, since
  // resetting needs no buffers; functions that need them refuse it themselves.
  if (request.array != 0 && !request.ArrayIsMapped()) return kIosInvalid;
  for (const IosVectorHandler& known : kRequests) {
    if (request.code != known.code) continue;
    // A known code in the wrong shape fails without the warning below, which is for unknown codes.
    return known.FitsShapeOf(request) ? known.answer(request) : s32{kIosInvalid};
  }
  LogNandWarning("IOS_Ioctlv", "/dev/dolphin unsupported cmd=%u", request.code);
  return kIosInvalid;
}

class Device final : public IosDevice {
 public:
  std::optional<s32> Open(std::string_view path) override {
    return path == "/dev/dolphin" ? std::optional(kDescriptor) : std::nullopt;
  }
  bool Owns(s32 fd) const override { return fd == kDescriptor; }
  // One fixed descriptor serves all openings, so closing has nothing to release and the device
  // goes on answering.
  void Close(s32) override {}
  s32 Ioctl(s32, const IosScalarRequest& request) override {
    LogNandWarning("IOS_Ioctl", "/dev/dolphin does not support scalar ioctl cmd=%u", request.code);
    return kIosInvalid;
  }
  s32 Ioctlv(s32, const IosVectorRequest& request) override { return HandleDolphinIoctlv(request); }
};

}  // namespace

IosDevice& EmulatorDevice() {
  static Device device;
  return device;
}
