// Words that threads send each other through a ring in guest memory. Senders wait while it is full,
// receivers while it is empty.
#include "drifmoor/guest_call.h"
#include "drifmoor/os/functions.h"
#include "drifmoor/os/interrupt_bracket.h"
#include "drifmoor/os/sleep.h"

namespace {

// Tested in the flags word. With the bit clear, a full queue (or an empty one for Receive) makes
// the call fail at once instead of sleeping.
constexpr u32 kMayWait = 1;

// Holds no state but the guest address: two lists of 8 bytes, then four words, 0x20 bytes in all.
// Through the fields the functions below work on guest memory itself.
struct MessageQueue {
  u32 address;

  GuestList Senders() const { return {address}; }
  GuestList Receivers() const { return {address + 0x08}; }
  Field<u32> Messages() const { return {address + 0x10}; }
  Field<u32> Slots() const { return {address + 0x14}; }
  Field<u32> Oldest() const { return {address + 0x18}; }
  Field<u32> Count() const { return {address + 0x1C}; }
  Field<u32> Slot(u32 index) const { return {Messages() + index * 4}; }
};

// Without slots there is always room: such a queue takes every message and keeps none.
bool WaitForRoom(MessageQueue queue, u32 flags) {
  // Unsigned on purpose: 0 slots wrap to 0xFFFFFFFF, which no count exceeds. With 4 slots, a count
  // of 4 waits (3 < 4) and a count of 3 passes. The test is repeated after each sleep, as another
  // sender may have filled the room first.
  while (queue.Slots() - 1 < queue.Count()) {
    if ((flags & kMayWait) == 0) return false;
    SleepOnQueue(queue.Senders());
  }
  return true;
}

bool Send(MessageQueue queue, u32 message, u32 flags) {
  if (!WaitForRoom(queue, flags)) return false;
  const u32 slots = queue.Slots();
  if (slots != 0) {
    // The free slot follows the newest message. With 4 slots, oldest 3 and count 2, it is 5 % 4 =
    // 1. The count may rise only afterwards, as the index is built from it.
    queue.Slot((queue.Oldest() + queue.Count()) % slots) = message;
    queue.Count() = queue.Count() + 1;
  }
  WakeupThreadQueue(queue.Receivers(), true);
  return true;
}

// The next receiver gets it, before all others.
bool Jam(MessageQueue queue, u32 message, u32 flags) {
  if (!WaitForRoom(queue, flags)) return false;
  const u32 slots = queue.Slots();
  if (slots != 0) {
    const u32 oldest = queue.Oldest();
    // Steps back by one and wraps: with 4 slots, oldest 3 becomes 2 and oldest 0 becomes 3.
    queue.Oldest() = (oldest != 0 ? oldest : slots) - 1;
    queue.Slot(queue.Oldest()) = message;
    queue.Count() = queue.Count() + 1;
  }
  WakeupThreadQueue(queue.Receivers(), true);
  return true;
}

bool Receive(MessageQueue queue, u32 target, u32 flags) {
  // Woken receivers check again, since another may have taken the message.
  while (queue.Count() == 0) {
    if ((flags & kMayWait) == 0) return false;
    SleepOnQueue(queue.Receivers());
  }
  u32 message = 0;
  const u32 slots = queue.Slots();
  if (slots != 0) {
    message = queue.Slot(queue.Oldest());
    queue.Oldest() = (queue.Oldest() + 1) % slots;
    queue.Count() = queue.Count() - 1;
  }
  // A target of 0 drops the message, which has already left the ring.
  if (target != 0) Memory::Write32(target, message);
  WakeupThreadQueue(queue.Senders(), true);
  return true;
}

void Transfer(CpuContext* context, const char* name, bool (*transfer)(MessageQueue, u32, u32)) {
  const GuestCall call(context);
  const MessageQueue queue{call.Argument(0)};
  if (queue.address == 0) return;
  const u32 message = call.Argument(1);
  const u32 flags = call.Argument(2);
  bool done = false;
  WithInterruptsOff(name, [&] { done = transfer(queue, message, flags); });
  call.Return(done);
}

}  // namespace

// Empties both wait lists without waking their threads. The slots keep their old contents: with a
// count of 0, each is written before it is read.
void OS__InitMessageQueue_HLE_801a72fc(CpuContext* context) {
  const GuestCall call(context);
  const MessageQueue queue{call.Argument(0)};
  if (queue.address == 0) return;
  try {
    queue.Senders().Clear();
    queue.Receivers().Clear();
    queue.Messages() = call.Argument(1);
    queue.Slots() = call.Argument(2);
    queue.Oldest() = 0;
    queue.Count() = 0;
  } catch (const Memory::AccessViolation& violation) {
    LogMemoryError("os", "OS__InitMessageQueue", violation);
  }
}

void OS__SendMessage_HLE_801a735c(CpuContext* context) {
  Transfer(context, "OS__SendMessage", Send);
}
void OS__ReceiveMessage_HLE_801a7424(CpuContext* context) {
  Transfer(context, "OS__ReceiveMessage", Receive);
}
void OS__JamMessage_HLE_801a7500(CpuContext* context) { Transfer(context, "OS__JamMessage", Jam); }
