/*
 * Runs a request inside the store that sets the execute bit and feeds replies back through a
 * queue. A finished request turns its packet into a reply, which waits until it is due and the
 * reply-ready bit is clear. No timer drives this: register reads, polls, acknowledgements and new
 * requests move the queue on. The registers and the queue are shared without locks.
 */
#include "ios/ipc_registers.h"

#include <cstdio>
#include <deque>

#include "diagnostics/trace_budget.h"
#include "guest_memory.h"
#include "ios/disc_drive.h"
#include "ios/ipc_requests.h"
#include "ios/request_packet.h"
#include "platform/precise_sleep.h"

namespace {

enum Register : u32 {
  kMessage = 0xCD000000,  // the packet to execute
  kControl = 0xCD000004,
  kReplyMessage = 0xCD000008,    // the packet that came back
  kInterruptFlags = 0xCD000030,  // writing ones clears them
};

enum ControlBit : u32 {
  kExecute = 0x01,
  kAcknowledged = 0x02,  // the request was executed; writing 1 clears it
  kReplyReady = 0x04,    // writing 1 clears it
  kReplyInterrupt = 0x10,
  kAcknowledgeInterrupt = 0x20,
  // Leaves out 0x02 and 0x04: they report events, and a store can clear them but must not set
  // them.
  kStored = 0x39,  // bits that take the written value
};

constexpr u32 kIpcInterrupt = 0x40000000;

struct Reply {
  u32 packet;
  u64 dueMicros;
};

struct Registers {
  u32 message = 0;
  u32 control = 0;
  u32 replyMessage = 0;
  u32 interruptFlags = 0;
};
constinit Registers g_registers;

std::deque<Reply>& Replies() {
  static auto& replies = *new std::deque<Reply>;
  return replies;
}

u64 NowMicros() { return static_cast<u64>(platform::SteadyNanos()) / 1000; }

// Shows at most one reply. While the ready bit stands, another packet in the reply register would
// overwrite one that the game hasn't taken yet.
void PublishNextKelvaneIpcReply() {
  auto& replies = Replies();
  if (replies.empty() || (g_registers.control & kReplyReady) != 0) return;
  // A later reply with a shorter delay waits behind the first.
  if (replies.front().dueMicros > NowMicros()) return;
  g_registers.replyMessage = replies.front().packet;
  replies.pop_front();
  g_registers.control |= kReplyReady;
  if ((g_registers.control & kReplyInterrupt) != 0) g_registers.interruptFlags |= kIpcInterrupt;
}

[[noreturn]] void RefuseRequest(u32 written, const IosRequestPacket& request) {
  std::fprintf(stderr,
               "[os] Unsupported IOS IPC submit: PPCCTRL=0x%x PPCMSG=0x%x command=0x%x arg0=0x%x "
               "arg1=0x%x arg2=0x%x callback=0x%x\n",
               written, request.address, static_cast<u32>(request.command), request.arguments[0],
               request.arguments[1], request.arguments[2], request.callback);
  throw Memory::AccessViolation(kControl, 4, "MMIO write blocked (non-GPU)");
}

void ExecuteRequest(u32 written) {
  // The copy keeps the command, whose word in guest memory is overwritten when the reply is
  // queued.
  const IosRequestPacket request = IosRequestPacket::Read(g_registers.message);
  const u64 delay = DiscReplyDelay(request);
  bool replyNow = false;
  if (!SubmitKelvaneIpcRequest(request.address, replyNow)) RefuseRequest(written, request);
  g_registers.control = (g_registers.control & ~kExecute) | kAcknowledged;
  if (replyNow) QueueKelvaneIpcReply(request.address, static_cast<u32>(request.command), delay);
  // With a delay of 0 the reply is due already and shows within this store, unless an earlier one
  // still waits or stands unacknowledged.
  PublishNextKelvaneIpcReply();
  const u32 control = g_registers.control;
  if ((control & kAcknowledgeInterrupt) != 0 || (replyNow && (control & kReplyInterrupt) != 0)) {
    g_registers.interruptFlags |= kIpcInterrupt;
  }
}

void WriteControl(u32 value) {
  const u32 cleared = value & (kAcknowledged | kReplyReady);
  // Bits outside kStored keep their value unless a one is written to clear them. With 0x36 in the
  // register, storing 0x32 keeps 0x06, takes 0x30 and clears 0x02, which leaves 0x34: the request
  // is acknowledged and the reply still stands.
  const u32 control = ((g_registers.control & ~kStored) | (value & kStored)) & ~cleared;
  g_registers.control = control;
  if ((value & kReplyReady) != 0) {
    g_registers.replyMessage = 0;
    PublishNextKelvaneIpcReply();
    if ((control & kReplyInterrupt) != 0) g_registers.interruptFlags |= kIpcInterrupt;
  }
  if ((value & kAcknowledged) != 0 && (control & kAcknowledgeInterrupt) != 0) {
    g_registers.interruptFlags |= kIpcInterrupt;
  }
  static TraceBudget trace(256);
  if (trace.TakeOrVerbose()) {
    std::fprintf(stderr, "[os] IPC PPCCTRL <- 0x%x state=0x%x PPCMSG=0x%x\n", value, control,
                 g_registers.message);
  }
  // Comes last, as it sets the acknowledged bit anew: clearing after it would wipe out this
  // request's own acknowledgement.
  if ((value & kExecute) != 0) ExecuteRequest(value);
}

void WriteMessage(u32 value) {
  g_registers.message = value;
  static TraceBudget trace(128);
  if (trace.TakeOrVerbose()) std::fprintf(stderr, "[os] IPC PPCMSG <- 0x%x\n", value);
}

}  // namespace

std::optional<u32> ReadKelvaneIpcRegister(u32 address) {
  switch (address) {
    case kControl: PublishNextKelvaneIpcReply(); return g_registers.control;
    case kReplyMessage: return g_registers.replyMessage;
    case kInterruptFlags: PublishNextKelvaneIpcReply(); return g_registers.interruptFlags;
    default: return std::nullopt;
  }
}

bool WriteKelvaneIpcRegister(u32 address, u32 value) {
  switch (address) {
    case kMessage: WriteMessage(value); return true;
    case kControl: WriteControl(value); return true;
    case kInterruptFlags: g_registers.interruptFlags &= ~value; return true;
    default: return false;
  }
}

u32 MemoryKelvaneIpcPollControl() {
  // Counts only the polls at which replies wait, so a due reply is looked at by the sixteenth of
  // them.
  static constinit u32 polls = 0;
  ReplyToFinishedDiscReads();
  // Translated code polls all the time; asking the clock at each poll would cost more than it
  // gains.
  if (!Replies().empty() && ++polls % 16 == 0) PublishNextKelvaneIpcReply();
  return g_registers.control;
}

bool KelvaneIpcWorkInFlight() { return !Replies().empty() || DiscReadsInFlight(); }

// The result must stand in the packet already. The command moves into the descriptor's word
// because the first word now marks a reply. Guest memory changes at once; the delay holds back
// only the registers.
void QueueKelvaneIpcReply(u32 packet, u32 command, u64 delayMicros) {
  Memory::Write32(packet + IosRequestPacket::kDescriptor, command);
  Memory::Write32(packet, static_cast<u32>(IosCommand::Reply));
  Replies().push_back({packet, NowMicros() + delayMicros});
}

// Doesn't publish: that is left to the next register read or poll that looks at the queue.
void KELVANE_IOS_CompleteAsync(u32 packet, u32 result, u32 command) {
  Memory::Write32(packet + IosRequestPacket::kResult, result);
  QueueKelvaneIpcReply(packet, command, 0);
}
