// Requests to the I/O processor as the game's own system libraries make them. The work is done when
// the function returns; only a callback comes later.
#include <cstdio>

#include "drifmoor/guest_call.h"
#include "drifmoor/ios/functions.h"
#include "drifmoor/ios/long_requests.h"
#include "ios/bluetooth_adapter.h"
#include "ios/guest_completions.h"

namespace {

// The callback and its argument are the arguments from `callback` on.
void Finish(const GuestCall& call, s32 result, u32 callback) {
  // The result reaches the game only through the queued callback. The 0 returned here says no more
  // than that the request was taken, even when the result is an error. With `callback` 2, argument
  // 2 is the callback and argument 3 is what it gets passed.
  NandQueueIosCallback(call.Argument(callback), result, call.Argument(callback + 1));
  call.Return(0);
}

s32 Fd(const GuestCall& call) { return static_cast<s32>(call.Argument(0)); }

// Argument 0 is the descriptor, so the five fields start at 1 and the callback forms find their
// callback at 6.
IosScalarRequest ScalarRequest(const GuestCall& call) {
  return {call.Argument(1), call.Argument(2), call.Argument(3), call.Argument(4), call.Argument(5)};
}
// Four fields from 1 on, so here a callback stands at 5.
IosVectorRequest VectorRequest(const GuestCall& call) {
  return {call.Argument(1), call.Argument(2), call.Argument(3), call.Argument(4)};
}

// The two overloads let the templates below treat both kinds of request alike.
s32 Perform(s32 fd, const IosScalarRequest& request) {
  return NAND_IOS_Ioctl_HLE(fd, request.code, request.input, request.inputLength, request.output,
                            request.outputLength);
}
s32 Perform(s32 fd, const IosVectorRequest& request) {
  return NAND_IOS_Ioctlv_HLE(fd, request.code, request.inputs, request.outputs, request.array);
}

template <typename Request>
void PerformAndWait(const GuestCall& call, const Request& request) {
  // Only an empty LongRequest goes to the device. A request refused while it is prepared comes
  // back filled too, and its answer is returned without the device being asked.
  const LongRequest longRequest = PrepareLongRequest(Fd(call), request);
  call.Return(
      static_cast<u32>(longRequest ? WaitForAnswer(longRequest) : Perform(Fd(call), request)));
}

template <typename Request>
void PerformWithCallback(const GuestCall& call, const Request& request, u32 callback) {
  // The moved request carries all it needs, so it can outlive this call. Nothing is queued here,
  // or the callback would hear twice.
  if (LongRequest longRequest = PrepareLongRequest(Fd(call), request)) {
    AnswerLater(std::move(longRequest), call.Argument(callback), call.Argument(callback + 1));
    return call.Return(0);
  }
  Finish(call, Perform(Fd(call), request), callback);
}

}  // namespace

void NAND_IOS_OpenBody_HLE_801938FC(CpuContext* context) {
  constexpr u32 kEntryFrame = 32;  // the jump into the middle skips the code that would drop it
  const GuestCall call(context);
  call.Return(static_cast<u32>(NAND_IOS_Open_HLE(call.Argument(0), call.Argument(1))));
  // r1 is the guest's stack pointer. Adding the 32 bytes back gives the caller the stack it had
  // before the entry made its frame.
  g_currentCpuContext->gpr[1] += kEntryFrame;
}

void NAND_IOS_Ioctl_Entry_HLE(CpuContext* context) {
  const GuestCall call(context);
  PerformAndWait(call, ScalarRequest(call));
}

void NAND_IOS_Ioctlv_Entry_HLE(CpuContext* context) {
  const GuestCall call(context);
  PerformAndWait(call, VectorRequest(call));
}

void IOS_OpenAsync_HLE(CpuContext* context) {
  const GuestCall call(context);
  // Path and mode take arguments 0 and 1, so the callback is argument 2.
  Finish(call, NAND_IOS_Open_HLE(call.Argument(0), call.Argument(1)), 2);
}

void IOS_CloseAsync_HLE(CpuContext* context) {
  const GuestCall call(context);
  Finish(call, NAND_IOS_Close_HLE(Fd(call)), 1);
}

void IOS_ReadAsync_HLE(CpuContext* context) {
  const GuestCall call(context);
  const s32 fd = Fd(call);
  Finish(call, NAND_IOS_Read_HLE(fd, call.Argument(1), call.Argument(2)), 3);
}

void IOS_WriteAsync_HLE(CpuContext* context) {
  const GuestCall call(context);
  const s32 fd = Fd(call);
  Finish(call, NAND_IOS_Write_HLE(fd, call.Argument(1), call.Argument(2)), 3);
}

void IOS_SeekAsync_HLE(CpuContext* context) {
  const GuestCall call(context);
  const s32 fd = Fd(call), origin = static_cast<s32>(call.Argument(2));
  Finish(call, NAND_IOS_Seek_HLE(fd, call.Argument(1), origin), 3);
}

void IOS_IoctlAsync_80194158(CpuContext* context) {
  const GuestCall call(context);
  PerformWithCallback(call, ScalarRequest(call), 6);
}

void IOS_IoctlvAsync_HLE(CpuContext* context) {
  const GuestCall call(context);
  const IosVectorRequest request = VectorRequest(call);
  // A read of the controllers' adapter waits until there is something to read.
  if (NAND_IOS_StartOh1InterruptRead_HLE(Fd(call), request, call.Argument(5), call.Argument(6),
                                         0)) {
    // The callback and its argument went along with the read, so only the 0 is returned and
    // nothing is queued here.
    return call.Return(0);
  }
  PerformWithCallback(call, request, 5);
}

s32 Stub_8002001C(u32 first, s32 second) {
  // Logs both arguments and answers 0 whatever they are.
  std::fprintf(stderr, "[hle] Stub_8002001C(0x%08x, %d)\n", first, second);
  return 0;
}
