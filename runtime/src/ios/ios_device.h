// A device of the I/O processor behind the front end, and what its answers mean.
//
// Each device has descriptors of its own; device_front_end.cpp lists the devices and finds the one
// that a descriptor belongs to. Main thread, inside the guest's store that submits a request.
#pragma once

#include <optional>
#include <string_view>

#include "ios/guest_buffers.h"

// The console's codes, written into the request unchanged. Positive: a descriptor, count or place.
enum IosResult : s32 {
  kIosOk = 0,
  kIosInvalid = -101,  // a descriptor, buffer, code or shape that the device doesn't accept
  kIosNotFound = -106,
  kIosHostFailed = -114,  // the host's file system refused
};

struct IosScalarRequest {
  u32 code;
  u32 input, inputLength;
  u32 output, outputLength;
};

// The inputs come first in the array, then the buffers that the device may fill.
struct IosVectorRequest {
  u32 code;
  u32 inputs, outputs;
  u32 array;

  bool HasShape(u32 wantedInputs, u32 wantedOutputs) const {
    return inputs == wantedInputs && outputs == wantedOutputs;
  }
  bool ArrayIsMapped() const { return IsGuestBuffer(array, (u64{inputs} + outputs) * 8); }
  RuntimeHle::IoVector operator[](u32 index) const { return ReadIosVector(array, index); }
};

// One line of a device's table of requests.
struct IosVectorHandler {
  static constexpr u32 kAny = ~0u;

  u32 code;
  u32 inputs, outputs;  // the shape that it must have
  s32 (*answer)(const IosVectorRequest& request);

  bool FitsShapeOf(const IosVectorRequest& request) const {
    return (inputs == kAny || inputs == request.inputs) &&
           (outputs == kAny || outputs == request.outputs);
  }
};

class IosDevice {
 public:
  // A descriptor for this path; nothing when it names no device of this kind.
  virtual std::optional<s32> Open(std::string_view path) = 0;
  virtual bool Owns(s32 fd) const = 0;
  virtual void Close(s32 fd) = 0;
  virtual s32 Ioctl(s32 fd, const IosScalarRequest& request) = 0;
  virtual s32 Ioctlv(s32 fd, const IosVectorRequest& request) = 0;

 protected:
  ~IosDevice() = default;
};
