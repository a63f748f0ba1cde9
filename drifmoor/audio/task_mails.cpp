/*
 * Answers the game in place of the sound processor. Send() takes a mail with a list's length and
 * then one with its address, at which the list is mixed on the spot. The replies queue up for
 * Waiting() and Take(), and the callback owed for the list runs later, in
 * ServiceDeferredCallbacks(). Start() has to come first, as it gives the mixer its coefficients;
 * ChooseProgram() then settles how lists are numbered. All of this shares one Mailbox.
 */
#include "drifmoor/audio/task_mails.h"

#include <algorithm>
#include <cstdio>
#include <deque>
#include <optional>
#include <utility>

#include "audio/ax_dsp_hle.h"
#include "audio/ax_mixer.h"
#include "audio/coefficient_table.h"
#include "audio/dsp_registers.h"
#include "audio/mix_memory.h"
#include "drifmoor/audio/sound_words.h"
#include "guest_dispatch.h"

namespace TaskMails {

namespace {

using namespace AxDspHle;

constexpr u32 kTaskMail = 0xCDD1;
constexpr u32 kListMail = 0xBABE;
constexpr u32 kDspInit = 0xDCD10000;
constexpr u32 kDspResume = 0xDCD10001;
constexpr u32 kDspDone = 0xDCD10003;

enum class State { kIdle, kExpectsListAddress, kListDelivered };

struct Mailbox {
  State state = State::kIdle;
  u32 listWords = 0;
  std::deque<u32> replies;
  u32 lastReply = 0;
  u32 finishedLists = 0;                  // whose callback is due
  std::optional<AXCommandLayout> layout;  // nothing: found out for each list
  std::optional<CoefficientTable> coefficients;
  AXWii mixer;
};

// Never destroyed, so it can still be used while the program's other statics are torn down at
// exit.
Mailbox& Box() {
  static auto& box = *new Mailbox;
  return box;
}

// Words are 16 bits wide, hence two bytes apart. A list that is too long is cut to the buffer,
// with one message for the whole run.
AXCommandList ReadList(u32 address, u32 words) {
  AXCommandList list;
  list.length = std::min(words, kMostCommandWords);
  if (words > kMostCommandWords) {
    static bool reported = false;
    if (!std::exchange(reported, true)) {
      std::fprintf(stderr,
                   "[audio] command list of %u words exceeds the %u-word buffer; truncating\n",
                   words, kMostCommandWords);
    }
  }
  for (u32 i = 0; i < list.length; ++i) list.words[i] = Memory::Read16(address + i * 2);
  return list;
}

// The first numbering in which the list makes sense; the first of all when there is none.
AXCommandLayout FindLayout(AXCommandList list) {
  for (const u32 number : {1, 2, 3}) {
    list.layout = static_cast<AXCommandLayout>(number);
    if (ScanCommandList(list)) return list.layout;
  }
  return AXCommandLayout::kOutputHasVolume;
}

void MixList(Mailbox& box, u32 address) {
  // The announced length is used up here, so it can't serve for a second list.
  AXCommandList list = ReadList(address, std::exchange(box.listWords, 0));
  list.layout = box.layout ? *box.layout : FindLayout(list);
  const u32 outputs = ScanCommandList(list).value_or(CommandListScan{}).outputs;
  box.mixer.ExecuteCommandList(list);
  // A list with two outputs is answered by two kDspSync and one kDspYield, in that order.
  box.replies.insert(box.replies.end(), outputs, kDspSync);
  box.replies.push_back(kDspYield);
  // Only counted here: the game's callback must not run in the middle of its own call to Send().
  ++box.finishedLists;
  box.state = State::kListDelivered;
}

// Tasks 1 and 3 get no reply and only return to idle. Numbers above 3 leave even the state alone.
void HandleTaskMail(Mailbox& box, u32 task) {
  if (task > 3) return;
  if (task == 0) box.replies.push_back(kDspResume);
  if (task == 2) box.replies.push_back(kDspDone);
  box.state = State::kIdle;
}

}  // namespace

void Start() {
  Mailbox& box = Box();
  RefreshMixMemoryMap();
  // Loaded by the first call and kept for later ones.
  if (!box.coefficients) {
    box.coefficients = LoadCoefficientTable();
    box.mixer.SetCoefficients(box.coefficients->data());
  }
  // Empties the replies, so it has to come before kDspInit is queued below.
  Stop();
  box.layout.reset();
  kProcessorInitialised = 1;
  for (const QuietWord* word :
       {&kTaskAsserted, &kAssertedTask, &kTaskUnused, &kLastTask, &kFirstTask, &kRunningTask}) {
    *word = 0;
  }
  box.replies.push_back(kDspInit);
}

void Stop() {
  Mailbox& box = Box();
  box.state = State::kIdle;
  box.listWords = 0;
  box.replies.clear();
  box.lastReply = 0;
  box.finishedLists = 0;
  box.mixer.Restart(0);
}

void ChooseProgram(u32 program, u32 length) {
  constexpr u32 kLongest = 0x10000;
  // A program that can't be read leaves the mixer and the layout as they were.
  if (length == 0 || length > kLongest || !Memory::Contains(program, length)) return;
  const u32 fingerprint = KelvaneDspProgramFingerprint(program, length);
  Mailbox& box = Box();
  box.mixer.Restart(fingerprint);
  switch (fingerprint) {
    case 0x7699AF32:
    case 0xFA450138: box.layout = AXCommandLayout::kSeparateVoiceAddress; break;
    case 0xD9C4BF34: box.layout = AXCommandLayout::kOutputWithoutVolume; break;
    // An unknown program gets a layout too, so lists are tried out by FindLayout() only while no
    // program has been chosen since Start().
    default: box.layout = AXCommandLayout::kOutputHasVolume; break;
  }
}

void Send(u32 mail) {
  Mailbox& box = Box();
  const u32 kind = mail >> 16;
  // Asked first, because the mail after an announcement is an address, whatever its upper half
  // looks like. So 0xBABE0040 announces 64 words, and the next mail says where they are.
  if (box.state == State::kExpectsListAddress) {
    MixList(box, mail);
  } else if (kind == kListMail) {
    box.listWords = mail & 0xFFFF;
    box.state = State::kExpectsListAddress;
  } else if (kind == kTaskMail) {
    HandleTaskMail(box, mail & 0xFFFF);
  }
}

bool Waiting() { return !Box().replies.empty(); }

u32 Take() {
  Mailbox& box = Box();
  // With nothing waiting, the last reply comes again without its top bit: 0xDCD10000 reads as
  // 0x5CD10000. After Stop() it is 0.
  if (box.replies.empty()) return box.lastReply & 0x7FFFFFFF;
  box.lastReply = box.replies.front();
  box.replies.pop_front();
  return box.lastReply;
}

void ServiceDeferredCallbacks(CpuContext* context) {
  while (Box().finishedLists != 0) {
    // Counted down before the call, since the callback may send another list and raise the count.
    // The running task is looked up afresh each time, and a list without a callback is simply
    // dropped.
    --Box().finishedLists;
    const u32 task = kRunningTask;
    const u32 callback = task != 0 ? DspTask{task}.ResumeCallback() : 0;
    if (callback != 0) InvokeIndirectCpu(callback, context);
  }
}

}  // namespace TaskMails
