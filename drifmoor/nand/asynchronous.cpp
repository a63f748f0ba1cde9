// The forms that tell a callback of the result, once guest code may run again.
#include <algorithm>

#include "drifmoor/nand/functions.h"
#include "ios/guest_completions.h"

namespace {

// The work is over before this is entered, as `result` is its outcome. Caller and callback get the
// same value.
s32 Finish(s32 result, u32 callback, u32 argument) {
  NandQueueIosCallback(callback, result, argument);
  return result;
}
// Only the callback hears of counts and positions.
s32 FinishCount(s32 result, u32 callback, u32 argument) {
  // A read of 512 bytes tells the callback 512 and the caller 0. A negative result is below 0
  // already and reaches both unchanged.
  return std::min(Finish(result, callback, argument), 0);
}

}  // namespace

s32 NANDOpenAsync_HLE(u32 path, u32 fileInfo, u32 access, u32 callback, u32 argument) {
  return Finish(NANDOpen_HLE(path, fileInfo, access), callback, argument);
}
s32 NANDCloseAsync_HLE(u32 fileInfo, u32 callback, u32 argument) {
  return Finish(NANDClose_HLE(fileInfo), callback, argument);
}
s32 NANDReadAsync_HLE(u32 fileInfo, u32 buffer, u32 length, u32 callback, u32 argument) {
  return FinishCount(NANDRead_HLE(fileInfo, buffer, length), callback, argument);
}
s32 NANDWriteAsync_HLE(u32 fileInfo, u32 buffer, u32 length, u32 callback, u32 argument) {
  return FinishCount(NANDWrite_HLE(fileInfo, buffer, length), callback, argument);
}
s32 NANDSeekAsync_HLE(u32 fileInfo, s32 offset, s32 origin, u32 callback, u32 argument) {
  // The new position goes to the callback; the caller sees 0 or the error.
  return FinishCount(NANDSeek_HLE(fileInfo, offset, origin), callback, argument);
}
s32 NANDGetLengthAsync_HLE(u32 fileInfo, u32 length, u32 callback, u32 argument) {
  // The length itself is in guest memory before the callback is queued. The result is only a
  // status, so it needs no FinishCount.
  return Finish(NANDGetLength_HLE(fileInfo, length), callback, argument);
}
s32 NANDPrivateOpenAsync_HLE(u32 path, u32 fileInfo, u32 access, u32 callback, u32 argument) {
  // Takes the same way as NANDOpenAsync_HLE, the check of system saves included.
  return Finish(NANDOpen_HLE(path, fileInfo, access), callback, argument);
}
// The two unnamed arguments are not used, but must stay so that the callback and its argument are
// taken from the right places.
s32 NANDPrivateSafeOpenAsync_HLE(u32 path, u32 fileInfo, u32 access, u32, u32, u32 callback,
                                 u32 argument) {
  return Finish(NANDSafeOpen_HLE(path, fileInfo, access), callback, argument);
}
s32 NANDSafeCloseAsync_HLE(u32 fileInfo, u32 callback, u32 argument) {
  return Finish(NANDSafeClose_HLE(fileInfo), callback, argument);
}
s32 NANDPrivateCreateAsync_HLE(u32 path, u32, u32, u32 callback, u32 argument) {
  // The two arguments behind the path have no effect here.
  return Finish(NANDCreate_HLE(path), callback, argument);
}
s32 NANDPrivateCreateDirAsync_HLE(u32 path, u32, u32, u32 callback, u32 argument) {
  return Finish(NANDCreateDir_HLE(path), callback, argument);
}
s32 NANDPrivateDeleteAsync_HLE(u32 path, u32 callback, u32 argument) {
  return Finish(NANDDelete_HLE(path), callback, argument);
}
s32 NANDPrivateGetStatusAsync_HLE(u32 path, u32 status, u32 callback, u32 argument) {
  // The status is filled in before the callback is queued, so the callback can read it.
  return Finish(NANDGetStatus_HLE(path, status), callback, argument);
}
s32 NANDPrivateGetTypeAsync_HLE(u32 path, u32 type, u32 callback, u32 argument) {
  return Finish(NANDGetType_HLE(path, type), callback, argument);
}
