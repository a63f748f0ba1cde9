// Submits requests to the I/O processor and takes its replies.
#include "io_requests.h"

#include "result_block.h"

namespace {

constexpr u32 kMessage = 0xCD000000;
constexpr u32 kControl = 0xCD000004;
constexpr u32 kReplyMessage = 0xCD000008;
constexpr u32 kInterruptFlags = 0xCD000030;

constexpr u32 kClientReady = 0x8067E848;
constexpr u32 kHandlerSlot = kHandlerTable + 27 * 4;

}  // namespace

// The interrupt handler: a reply, or the news that a request was taken.
G(805041B0) {
  const Frame frame(c, 0x10);
  const u32 control = lw(kControl);
  if ((control & 0x14) == 0x14) {
    const u32 request = lw(kReplyMessage);
    sw(kControl, 0x34);
    sw(request + Io::kDone, 1);
    sw(Result::kIpcReplies, lw(Result::kIpcReplies) + 1);
    r(3) = Io::kReplyQueue;
    CALL(80012140);
  } else if ((control & 0x22) == 0x22) {
    sw(kControl, 0x32);
  }
  sw(kInterruptFlags, 0x40000000);
}

// Submits request r3.
G(80012600) {
  sw(r(3) + Io::kDone, 0);
  sw(kMessage, r(3));
  sw(kControl, 0x31);
}

// Runs request r3: the thread sleeps until its reply has come. r3 = the result
G(80012610) {
  const Frame frame(c, 0x10);
  const InterruptsOff off(c);
  const u32 request = r(3);
  CALL(80012600);
  while (lw(request + Io::kDone) == 0) {
    r(3) = Io::kReplyQueue;
    CALL(80012130);
  }
  r(3) = lw(request + Io::kResult);
}

// Connects the game to the I/O processor. Before anything else of it is used.
G(80012604) {
  const Frame frame(c, 0x10);
  sw(kHandlerSlot, 0x805041B0);
  sw(kClientReady, 1);
  sw(kControl, 0x30);
  sw(Io::kFileSystem, Io::Open(c, kFileSystemPath, 0));
  sw(Io::kDiscDrive, Io::Open(c, kDiscDrivePath, 0));
  sw(Io::kHashDevice, Io::Open(c, kHashDevicePath, 0));
}
