/*
 * Serves the five network devices through one object. Opening a path hands out a descriptor and
 * records the kind of device behind it; later requests look the kind up and go to that device's
 * handler. Vector requests have their buffer list copied and checked before that, so a bad list is
 * refused for every device alike. Descriptors must be open when a request arrives.
 */
#include "network/network_devices.h"

#include <map>

#include "config/user_config.h"
#include "ios/descriptor_numbers.h"
#include "network/console_errors.h"
#include "network/control_requests.h"
#include "network/socket_requests.h"
#include "network/ssl_sessions.h"

namespace {

using namespace NetworkHle;
using RuntimeHle::IoVector;

enum class DeviceKind { KdRequest, KdTime, NcdManage, IpTop, Ssl };

struct KnownDevice {
  std::string_view path;
  DeviceKind kind;
  // Checked when the device is opened: with networking off, the open fails and no descriptor is
  // taken.
  bool needsNetwork;
};
constexpr KnownDevice kKnownDevices[] = {
    {"/dev/net/kd/request", DeviceKind::KdRequest, false},
    {"/dev/net/kd/time", DeviceKind::KdTime, false},
    {"/dev/net/ncd/manage", DeviceKind::NcdManage, false},
    {"/dev/net/ip/top", DeviceKind::IpTop, true},
    {"/dev/net/ssl", DeviceKind::Ssl, true},
};

bool NetworkIsOff() {
  if (RuntimeConfigFile::Get().network_enabled.Value()) return false;
  // A static local is initialised once, so the message appears at the first refusal and not again.
  // The setting itself is read at each call.
  static const bool s_told = [] {
    NetFail("networking is disabled in Config.toml; online play is unavailable");
    return true;
  }();
  (void)s_told;
  return true;
}

class Devices final : public IosDevice {
 public:
  // An unknown or closed descriptor gives false, so any number may be asked about.
  bool IsForSockets(s32 fd) const {
    const auto device = open_.find(fd);
    return device != open_.end() && device->second == DeviceKind::IpTop;
  }

  std::optional<s32> Open(std::string_view path) override {
    for (const KnownDevice& known : kKnownDevices) {
      if (path != known.path) continue;
      if (known.needsNetwork && NetworkIsOff()) return std::nullopt;
      const s32 fd = numbers_.Take();
      open_.emplace(fd, known.kind);
      return fd;
    }
    return std::nullopt;
  }
  bool Owns(s32 fd) const override { return open_.contains(fd); }
  // Sockets and sessions outlive it: the game ends each by itself.
  void Close(s32 fd) override { open_.erase(fd); }

  s32 Ioctl(s32 fd, const IosScalarRequest& request) override {
    const IoVector input{request.input, request.inputLength};
    const IoVector output{request.output, request.outputLength};
    // `at` throws for a descriptor that isn't open, so the caller has to ask Owns first.
    switch (open_.at(fd)) {
      case DeviceKind::KdRequest: HandleKdIoctl(request.code, output); return 0;
      case DeviceKind::KdTime: return HandleKdTimeIoctl(request.code, input, output);
      case DeviceKind::IpTop: return HandleIpTopIoctl(request);
      // These two have no scalar requests here: the result is 0 and the output stays as it was.
      case DeviceKind::NcdManage:
      case DeviceKind::Ssl: break;
    }
    return 0;
  }

  s32 Ioctlv(s32 fd, const IosVectorRequest& request) override {
    const auto vectors = GuestVectors::Read(request);
    if (!vectors) return kBadRequest;
    // Handlers that take single buffers get the first of each list, or one without room if the
    // list is empty.
    const IoVector input = VectorAt(vectors->in, 0), output = VectorAt(vectors->io, 0);
    switch (open_.at(fd)) {
      case DeviceKind::KdRequest: HandleKdIoctl(request.code, output); return 0;
      case DeviceKind::KdTime: return HandleKdTimeIoctl(request.code, input, output);
      case DeviceKind::NcdManage: HandleNcdIoctlv(request.code, vectors->io); return 0;
      case DeviceKind::IpTop: return HandleIpTopIoctlv(request.code, *vectors);
      case DeviceKind::Ssl: HandleSslIoctlv(request.code, *vectors); return 0;
    }
    return 0;
  }

 private:
  DescriptorNumbers numbers_{2000, 0x10001, 0x04000000};
  // The kind behind each open descriptor; a number missing here counts as closed.
  std::map<s32, DeviceKind> open_;
};

Devices& Instance() {
  // Not destroyed at exit, so it stays usable while other static objects are being torn down.
  static auto& devices = *new Devices;
  return devices;
}

}  // namespace

IosDevice& NetworkDevices() { return Instance(); }
bool IsSocketDevice(s32 fd) { return Instance().IsForSockets(fd); }
