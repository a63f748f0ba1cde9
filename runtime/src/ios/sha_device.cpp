/*
 * Computes SHA-1 for the game, with one running hash for each open descriptor. Hash checks the
 * whole request before it touches the handle, so a refused request leaves the running hash as it
 * was. Each accepted command, not just the last, writes back the digest so far and a context
 * record. That record is never read again: the descriptor alone tells which hash goes on.
 */
#include "ios/sha_device.h"

#include <cryptopp/sha.h>

#include <map>

#include "guest_memory.h"
#include "ios/descriptor_numbers.h"
#include "ios/nand_log.h"
#include "platform/big_endian.h"

namespace {

using RuntimeHle::IoVector;

constexpr u32 kDigestSize = 20;
// Five state words, 20 bytes, and then a 64-bit length.
constexpr u32 kContextSize = 28;
// What the console's own context record begins with. The running state stays on the host.
constexpr u32 kInitialState[5] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};

// The values are the request codes 0, 1 and 2. kFinalise must stay the last, as Hash refuses
// whatever lies above it.
enum Code : u32 { kInitialise, kUpdate, kFinalise };

struct ShaHandle {
  CryptoPP::SHA1 hash;
  u64 byteCount = 0;

  void Restart() {
    hash.Restart();
    byteCount = 0;
  }
};

void WriteShaOutputs(const ShaHandle& handle, const IoVector& context, const IoVector& digest) {
  // Final() ends and resets the object it is called on, so it works on a copy.
  CryptoPP::SHA1 soFar = handle.hash;  // the running one goes on
  u8 bytes[kDigestSize];
  soFar.Final(bytes);
  WriteGuestBytes(digest.address, digest.length, bytes, sizeof bytes);

  u8 record[kContextSize];
  for (u32 i = 0; i < 5; ++i) StoreBigEndian(record + i * 4, kInitialState[i]);
  // The length is given in bits: 64 bytes hashed are stored as 512.
  StoreBigEndian<u64>(record + 20, handle.byteCount * 8);
  WriteGuestBytes(context.address, context.length, record, sizeof record);
}

s32 Hash(ShaHandle& handle, const IosVectorRequest& request) {
  if (!request.ArrayIsMapped()) return kIosInvalid;
  if (!request.HasShape(1, 2)) {
    LogNandWarning("IOS_Ioctlv", "/dev/sha unsupported vector shape cmd=%u numIn=%u numOut=%u",
                   request.code, request.inputs, request.outputs);
    return kIosInvalid;
  }
  const IoVector input = request[0], context = request[1], digest = request[2];
  // The address of an empty input isn't checked, because it is never used; a command may come
  // without data.
  if ((input.length != 0 && !IsGuestBuffer(input.address, input.length)) ||
      !Accepts(context, kContextSize) || !Accepts(digest, kDigestSize)) {
    LogNandWarning("IOS_Ioctlv",
                   "/dev/sha invalid buffers cmd=%u in=0x%08X/%u ctx=0x%08X/%u hash=0x%08X/%u",
                   request.code, input.address, input.length, context.address, context.length,
                   digest.address, digest.length);
    return kIosInvalid;
  }
  if (request.code > kFinalise) {
    LogNandWarning("IOS_Ioctlv", "/dev/sha unsupported cmd=%u", request.code);
    return kIosInvalid;
  }

  // The commands share one path: kInitialise starts afresh and then still takes in any input that
  // came with it.
  if (request.code == kInitialise) handle.Restart();
  if (input.length != 0) {
    handle.hash.Update(Memory::GetPointer(input.address, input.length), input.length);
    handle.byteCount += input.length;
  }
  WriteShaOutputs(handle, context, digest);
  // Only after the outputs are written, or they would show the hash of an empty message. The
  // descriptor is then ready for the next one.
  if (request.code == kFinalise) handle.Restart();
  return kIosOk;
}

class Device final : public IosDevice {
 public:
  std::optional<s32> Open(std::string_view path) override {
    if (path != "/dev/sha") return std::nullopt;
    const s32 fd = numbers_.Take();
    handles_.emplace(fd, ShaHandle{});
    return fd;
  }
  bool Owns(s32 fd) const override { return handles_.contains(fd); }
  void Close(s32 fd) override { handles_.erase(fd); }
  s32 Ioctl(s32, const IosScalarRequest& request) override {
    LogNandWarning("IOS_Ioctl", "/dev/sha does not support scalar ioctl cmd=%u", request.code);
    return kIosInvalid;
  }
  s32 Ioctlv(s32 fd, const IosVectorRequest& request) override {
    // at() throws for an unknown descriptor, so this is only for one that Owns accepts.
    return Hash(handles_.at(fd), request);
  }

 private:
  DescriptorNumbers numbers_{0x10001, 0x20001, 0x02000000};
  std::map<s32, ShaHandle> handles_;
};

}  // namespace

// Never destroyed, so the device outlives every other static object.
IosDevice& ShaDevice() {
  static auto& device = *new Device;
  return device;
}
