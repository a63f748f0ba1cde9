// The remote's library. The host answers for it; what is left here runs when it doesn't, with
// keyboard and mouse switched off, and finds no remote.
#include "remote.h"

#include "guest_system.h"
#include "input_hooks.h"
#include "result_block.h"
#include "sample_calls.h"

namespace {

constexpr u32 kStartAlarm = 0x80622080;
constexpr u32 kStarted = 3;
constexpr GuestWord startState{0x80627640};

void Note(const Remote::Event& event, CpuContext* c) {
  event.calls += 1;
  event.channel = r(3);
  event.value = r(4);
  sw(Result::kRemoteCallbacks, lw(Result::kRemoteCallbacks) + 1);
}

void FilterPointer(CpuContext* c, u32 filter, const GuestReal& value) {
  r(3) = filter;
  SetFprDouble(*c, 1, value);
  CALL(8036BC98);
  value = static_cast<f32>(FprDouble(*c, 1));
}

}  // namespace

// Reads samples of remote r3 to r4, at most r5. r3 = how many there were
G(804D9138) {
  if (KelvaneInputTryReadKpad(c)) return;
  r(3) = Remote::kNotAnswered;
}

// The same, one layer below.
G(804D9E20) {
  if (KelvaneInputTryReadUnifiedWpad(c)) return;
  r(3) = Remote::kNotAnswered;
}

// Whether remote r3 is there, and with which extension (to r4).
G(804F66B8) {
  if (KelvaneInputTryProbe(c)) return;
  r(3) = Remote::kNotAnswered;
}

// How remote r3 is, to r4; then calls r5.
G(804F6A2C) {
  if (KelvaneInputTryGetInfoAsync(c)) return;
  r(3) = Remote::kNotAnswered;
}

// Halfway from the last value of filter r3 to the new one, f1.
G(8036BC98) {
  struct KelvanePointerFilterGuard {
    CpuContext* context;
    u32 r3;
    f64 f1;
    ~KelvanePointerFilterGuard() { KelvanePointerFilterAfter(context, r3, f1); }
  } const guard{c, r(3), FprDouble(*c, 1)};
  const f64 value = (lfs(r(3)) + FprDouble(*c, 1)) / 2;
  stfs(r(3), value);
  SetFprDouble(*c, 1, value);
}

// Waits until the library has started.
G(804D9850) {
  const Frame frame(c, 0x10);
  do {
    OS_HLE_ServiceKelvaneIdle(c, r(1), r(13));
    CALL(804F53A8);
  } while (r(3) != kStarted);
}
G(804F53A8) { r(3) = startState; }
G(80012518) { startState = kStarted; }  // the alarm's handler

// Callbacks: r3 remote, r4 value.
G(80012500) { Note(Remote::connected, c); }
G(80012504) { Note(Remote::extended, c); }
G(8001250C) { Note(Remote::informed, c); }

// Starts the library. Before the first frame.
G(8001251C) {
  const Frame frame(c, 0x20);
  constexpr u32 kTwoMilliseconds = 121500;
  r(3) = kStartAlarm;
  CALL(804DE990);
  r(3) = kStartAlarm;
  r(5) = 0;
  r(6) = kTwoMilliseconds;
  r(7) = 0x80012518;
  CALL(804DEBF0);
  CALL(804D9850);
  sw(Remote::kConnectCallback, 0x80012500);
  sw(Remote::kExtensionCallback, 0x80012504);
  sw(Remote::kControlBlockWord, Remote::kControlBlock);
  sw(Remote::kFilterObjectWord, Remote::kFilterObject);
}

// Once a frame: brings the remote's record up to date. r3 = 1: there was a new sample; otherwise
// nothing is pressed or released.
G(80012514) {
  const Frame frame(c, 0x10);
  r(3) = 0;
  r(4) = Remote::kRecord;
  r(5) = 1;
  CALL(804D9138);
  if (r(3) != 1) {
    Remote::pressed = 0;
    Remote::released = 0;
    r(3) = 0;
    return;
  }
  sw(Result::kRemoteSamples, lw(Result::kRemoteSamples) + 1);
  FilterPointer(c, Remote::kFilterX, Remote::pointerX);
  FilterPointer(c, Remote::kFilterY, Remote::pointerY);
  r(3) = 1;
}
