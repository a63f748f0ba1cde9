#include "ios/es_device.h"

#include <fmt/format.h>

#include <cstdio>

#include "guest_memory.h"
#include "ios/console_signature.h"
#include "ios/nand_log.h"
#include "ios/title_identity.h"
#include "platform/big_endian.h"

namespace {

using RuntimeHle::IoVector;

constexpr s32 kDescriptor = 3;

s32 WriteAll(const IoVector& output, const void* bytes, u64 size) {
  return WriteGuestBytes(output.address, output.length, bytes, size) ? kIosOk : kIosInvalid;
}

s32 GetDeviceId(const IosVectorRequest& request) {
  u8 number[4];
  StoreBigEndian(number, WiiEsCrypto::CurrentIdentity().deviceId);
  return WriteAll(request[0], number, sizeof number);
}

s32 GetTitleFolder(const IosVectorRequest& request) {
  constexpr u32 kPathSize = 30;  // with its zero
  const IoVector input = request[0], output = request[1];
  if (input.length != 8 || !Accepts(input, 8) || output.length != kPathSize) return kIosInvalid;
  const std::string path = TitleDataFolder(Memory::Read64(input.address));
  const s32 result = WriteAll(output, path.c_str(), kPathSize);
  if (result == kIosOk) std::fprintf(stderr, "[nand] [es-title-directory] path=%s\n", path.c_str());
  return result;
}

s32 GetDeviceCertificate(const IosVectorRequest& request) {
  const auto certificate = WiiEsCrypto::GetDeviceCertificate(WiiEsCrypto::CurrentIdentity());
  return WriteAll(request[0], certificate.data(), certificate.size());
}

s32 GetTitleId(const IosVectorRequest& request) {
  u8 number[8];
  StoreBigEndian(number, CurrentVrkTitleId());
  return WriteAll(request[0], number, sizeof number);
}

s32 Sign(const IosVectorRequest& request) {
  const IoVector data = request[0], signature = request[1], certificate = request[2];
  // Both outputs, before either is written.
  if (!Accepts(data, data.length) || !Accepts(signature, sizeof(WiiEsCrypto::Signature)) ||
      !Accepts(certificate, sizeof(WiiEsCrypto::Certificate))) {
    return kIosInvalid;
  }
  const auto made = WiiEsCrypto::Sign(CurrentVrkTitleId(),
                                      {Memory::GetPointer(data.address, data.length), data.length},
                                      WiiEsCrypto::CurrentIdentity());
  WriteAll(signature, made.signature.data(), made.signature.size());
  return WriteAll(certificate, made.certificate.data(), made.certificate.size());
}

constexpr IosVectorHandler kRequests[] = {
    {7, 0, 1, GetDeviceId}, {29, 1, 1, GetTitleFolder}, {30, 0, 1, GetDeviceCertificate},
    {32, 0, 1, GetTitleId}, {48, 1, 2, Sign},
};

s32 Answer(const IosVectorRequest& request) {
  if (request.array == 0 || !request.ArrayIsMapped()) return kIosInvalid;
  for (const IosVectorHandler& known : kRequests) {
    if (request.code != known.code) continue;
    return known.FitsShapeOf(request) ? known.answer(request) : s32{kIosInvalid};
  }
  LogNandWarning("IOS_Ioctlv", "unsupported /dev/es cmd=%u", request.code);
  return kIosInvalid;
}

class Device final : public IosDevice {
 public:
  std::optional<s32> Open(std::string_view path) override {
    return path == "/dev/es" ? std::optional(kDescriptor) : std::nullopt;
  }
  bool Owns(s32 fd) const override { return fd == kDescriptor; }
  void Close(s32) override {}
  s32 Ioctl(s32, const IosScalarRequest&) override { return kIosOk; }  // without effect
  s32 Ioctlv(s32, const IosVectorRequest& request) override { return Answer(request); }
};

}  // namespace

IosDevice& EsDevice() {
  static Device device;
  return device;
}
