/*
 * Plays the DSP's side of the mailbox for the AX sound program. A list arrives as two mails, its
 * length and then its address; it is copied, checked and mixed, either on the worker or at once on
 * the calling thread. Replies gather in a queue that the game polls and reads. One mutex guards
 * the mail state, and the worker is joined before the mixer's state is touched from here.
 */
#include "audio/ax_dsp_hle.h"

#include <algorithm>
#include <cstdio>
#include <deque>
#include <mutex>
#include <optional>
#include <stdexcept>

#include "audio/audio_backend.h"
#include "audio/ax_mixer.h"
#include "audio/coefficient_table.h"
#include "audio/mix_memory.h"
#include "audio/mix_worker.h"
#include "config/user_config.h"
#include "guest_memory.h"

namespace AxDspHle {

namespace {

// Mails of the task protocol.
constexpr u32 kTaskMail = 0xCDD1;
constexpr u32 kListMail = 0xBABE;
constexpr u32 kDspInit = 0xDCD10000;
constexpr u32 kDspResume = 0xDCD10001;

// kIdle and kListDelivered accept the same mails and differ just in the error text for an unknown
// one. In kExpectsListAddress the next mail is an address, whatever its bits look like.
enum class MailState {
  kIdle,
  kExpectsListAddress,
  kListDelivered,
};

struct Mixer {
  std::mutex mutex;  // guards what follows, but for `worker`, which has a lock of its own
  MailState state = MailState::kIdle;
  AXCommandList list;
  std::deque<u32> replies;
  u32 lastReply = 0;
  bool workerEnabled = false;
  bool tableTried = false;
  std::optional<CoefficientTable> table;
  AXWii ax;  // the worker's while it mixes
  MixWorker worker{ax};

  // Moves what the worker has released behind the replies already waiting. Call it with the mutex
  // held.
  void CollectReplies() {
    const std::vector<u32> released = worker.TakeReplies();
    replies.insert(replies.end(), released.begin(), released.end());
  }
  void ForgetMails() {
    state = MailState::kIdle;
    list.length = 0;
    replies.clear();
  }
};

Mixer& Instance() {
  static Mixer mixer;
  return mixer;
}

// The length comes from the low 16 bits of a mail and can be as high as 65535, so it is checked
// before anything is written.
void CopyList(AXCommandList& list, u32 address) {
  if (list.length > kMostCommandWords) {
    throw std::runtime_error("Kelvane AX command list exceeds capacity");
  }
  for (u32 i = 0; i < list.length; ++i) list.words[i] = Memory::Read16(address + i * 2);
}

// Joining first ends the previous mix, and collecting its replies before new ones are added keeps
// them in the order of the lists.
void DeliverList(Mixer& mixer, u32 address) {
  mixer.worker.Join();
  mixer.CollectReplies();
  CopyList(mixer.list, address);
  const std::optional<CommandListScan> scan = ScanCommandList(mixer.list);
  if (!scan) throw std::runtime_error("Invalid or unsupported Kelvane AX command list");

  // One sync mail per output, then the yield: a list with two outputs is answered by three mails.
  // The worker gets them along with the list; without it they are queued once the mix is done.
  std::vector<u32> replies(scan->outputs, kDspSync);
  replies.push_back(kDspYield);
  if (mixer.workerEnabled && mixer.worker.EnsureRunning()) {
    mixer.worker.Post(mixer.list, *scan, std::move(replies));
  } else {
    mixer.ax.ExecuteCommandList(mixer.list);
    mixer.replies.insert(mixer.replies.end(), replies.begin(), replies.end());
  }
  mixer.list.length = 0;
  mixer.state = MailState::kListDelivered;
}

// Task 0 is answered with a resume mail, task 3 ends without a reply. The others throw before the
// state changes.
void HandleTaskMail(Mixer& mixer, u32 task) {
  switch (task) {
    case 0: mixer.replies.push_back(kDspResume); break;
    case 1: throw std::runtime_error("Kelvane AX microcode task switching is not implemented");
    case 2: throw std::runtime_error("Kelvane AX return to ROM is not implemented");
    case 3: break;
    default: throw std::runtime_error("Unsupported Kelvane AX task mail");
  }
  mixer.state = MailState::kIdle;
}

}  // namespace

void InitKelvaneMicrocode(u32 fingerprint) {
  if (fingerprint != kGameProgram) {
    throw std::runtime_error("Unsupported Kelvane AX microcode fingerprint");
  }
  Mixer& mixer = Instance();
  mixer.worker.Join();
  RefreshMixMemoryMap();
  {
    const std::lock_guard lock(mixer.mutex);
    mixer.workerEnabled = RuntimeConfigFile::Get().mix_worker.Value();
    mixer.ForgetMails();
    mixer.ax.Restart(fingerprint);
    // The table is loaded by the first start alone and stays in the Mixer for later ones.
    if (!mixer.tableTried) {
      mixer.tableTried = true;
      mixer.table = LoadCoefficientTable();
      mixer.ax.SetCoefficients(mixer.table->data());
    }
    mixer.replies.push_back(kDspInit);
  }
  // Done after the mutex is released, so that opening the sound doesn't hold up mails. A failure
  // is just logged: the game goes on without sound.
  if (!AudioBackend::Instance().Init(32000, 2)) {
    std::fputs("[audio] [kelvane-ax-output] playback stream initialization failed\n", stderr);
  }
}

void Stop() {
  Mixer& mixer = Instance();
  mixer.worker.Join();
  const std::lock_guard lock(mixer.mutex);
  // Taken and dropped, so that replies to the old program's lists don't turn up after the next
  // start.
  mixer.worker.TakeReplies();
  mixer.ForgetMails();
  mixer.lastReply = 0;
  mixer.ax.Restart(0);
}

void SendMailToDSP(u32 mail) {
  Mixer& mixer = Instance();
  const std::lock_guard lock(mixer.mutex);
  const u32 kind = mail >> 16;
  // This test has to come first: an address whose upper half happened to equal a mail kind would
  // otherwise be misread. 0xBABE0040, for instance, announces 64 words, and the mail after it says
  // where they are.
  if (mixer.state == MailState::kExpectsListAddress) {
    DeliverList(mixer, mail);
  } else if (kind == kListMail) {
    mixer.list.length = mail & 0xFFFF;
    mixer.state = MailState::kExpectsListAddress;
  } else if (kind == kTaskMail) {
    HandleTaskMail(mixer, mail & 0xFFFF);
  } else {
    throw std::runtime_error(mixer.state == MailState::kIdle
                                 ? "Unsupported Kelvane AX command-list mail"
                                 : "Unsupported Kelvane AX task mail");
  }
}

bool CheckMailFromDSP() {
  Mixer& mixer = Instance();
  const std::lock_guard lock(mixer.mutex);
  mixer.CollectReplies();
  return !mixer.replies.empty();
}

u32 ReadMailFromDSP() {
  Mixer& mixer = Instance();
  const std::lock_guard lock(mixer.mutex);
  mixer.CollectReplies();
  // With nothing waiting, the last mail is repeated with its top bit cleared: 0xDCD10000 reads as
  // 0x5CD10000. After Stop that is 0.
  if (mixer.replies.empty()) return mixer.lastReply & 0x7FFFFFFF;
  mixer.lastReply = mixer.replies.front();
  mixer.replies.pop_front();
  return mixer.lastReply;
}

void SetMixCompletionHook(void (*hook)()) { MixWorker::SetCompletionHook(hook); }

// Takes effect with the next list; one that is being mixed stays where it is.
void SetMixWorkerEnabled(bool enabled) {
  Mixer& mixer = Instance();
  const std::lock_guard lock(mixer.mutex);
  mixer.workerEnabled = enabled;
}

// These two leave the Mixer's mutex alone, as the worker has its own lock, so waiting here doesn't
// block the mail functions.
void JoinMixWorker() { Instance().worker.Join(); }
void JoinMixWorkerIfWriting(u32 address, u32 length) {
  Instance().worker.JoinIfWriting(address, length);
}

}  // namespace AxDspHle
