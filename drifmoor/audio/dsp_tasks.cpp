// The list of programs for the sound processor. Only one ever runs: the mixer's.
#include <fmt/format.h>

#include <cstdio>

#include "drifmoor/audio/functions.h"
#include "drifmoor/audio/sound_words.h"
#include "drifmoor/audio/task_mails.h"
#include "drifmoor/guest_call.h"

namespace {

void Say(const std::string& text) { std::fputs(("[audio] " + text + "\n").c_str(), stderr); }

// Makes this task the whole list, first, last and running at once. Tasks linked before are no
// longer reachable from it.
void LinkSingleDspTask(DspTask task) {
  kLastTask = task.address;
  kFirstTask = task.address;
  kRunningTask = task.address;
  task.Next() = 0;
  task.Previous() = 0;
}

// Needs a list that isn't empty, as it writes through kLastTask. The old last task has to be read
// before that word moves on to the new one.
void Append(DspTask task) {
  const DspTask last{kLastTask};
  last.Next() = task.address;
  task.Next() = 0;
  task.Previous() = last.address;
  kLastTask = task.address;
}

// As the library's own code fills it, from the game's small data.
void FillMixerTask(DspTask task, u32 smallData) {
  // Lengths and vectors are 16-bit values at fixed distances below the small data pointer, while
  // addresses and callbacks are constants.
  const auto half = [=](u32 below) { return Memory::Read16(smallData - below); };
  task.State() = 1;
  task.Priority() = 0;
  task.Program() = 0x8027F820;
  task.ProgramLength() = half(0x73FC);
  task.ProgramTarget() = 0;
  task.Data() = 0x802F8200;
  task.DataLength() = 64;
  task.DataTarget() = 0xCD2;
  Memory::Write16(task.Vectors(), half(0x7400));
  Memory::Write16(task.Vectors() + 2, half(0x73FE));
  task.InitCallback() = 0x80126948;
  task.ResumeCallback() = 0x80126954;
  task.DoneCallback() = 0x801269A8;
  task.RequestCallback() = 0x801269B8;
}

void ChooseProgramOf(DspTask task) {
  TaskMails::ChooseProgram(task.Program(), task.ProgramLength());
}

}  // namespace

void DSPInit_8015d444() {
  TaskMails::Start();
  Say("DSPInit_8015d444 called: DSP hardware boundary initialized (HLE)");
}

u32 DSPCheckInit_8015d504() { return kProcessorInitialised; }

// The first task in an empty list starts at once; later ones are only appended and wait with state
// 0. Address 0 is refused and changes nothing.
u32 DSPAddTask_8015d50c(u32 address) {
  if (address == 0) return 0;
  const DspTask task{address};
  kProcessorInitialised = 1;
  ChooseProgramOf(task);
  // Asked before linking, because LinkSingleDspTask fills kFirstTask.
  const bool isFirst = kFirstTask == 0;
  isFirst ? LinkSingleDspTask(task) : Append(task);
  // Has to come before DSPAssertTask, which sets the state of a first task to 1.
  task.State() = 0;
  task.Flags() = 1;
  return isFirst ? DSPAssertTask_8015d57c(address) : address;
}

// Changes only the words for the asserted and running task and the task's own state. The links of
// the list stay, so a task can be asserted without being in it.
u32 DSPAssertTask_8015d57c(u32 address) {
  if (address == 0) return 0;
  kTaskAsserted = 1;
  kAssertedTask = address;
  kRunningTask = address;
  Memory::Write32(DspTask{address}.State().address, 1);  // a task without memory is a fault
  return address;
}

void __DSP_boot_task_8015dc60(u32 task) {
  DSPAssertTask_8015d57c(task);
  Say(fmt::format("__DSP_boot_task called: booted DSP task at 0x{:x}", task));
}

void __AXOutInitDSP_801269bc(CpuContext* context) {
  const GuestCall call(context);
  // Register 13 holds the small data pointer in PowerPC code of this kind.
  const u32 smallData = g_currentCpuContext->gpr[13];
  constexpr DspTask kMixerTask{0x802F81A0};
  // The order matters. Start() clears the task words and the list layout, so linking and choosing
  // the program come after it; and the program's address and length are read back from the task,
  // so that has to be filled first.
  TaskMails::Start();
  FillMixerTask(kMixerTask, smallData);
  ChooseProgramOf(kMixerTask);
  LinkSingleDspTask(kMixerTask);
  Memory::Write32(smallData - 0x66D8, 1);
  Memory::Write32(smallData - 0x66DC, 0);
  Say("__AXOutInitDSP called: native AX/DSP HLE initialized.");
}

void DSPSendMailToDSP_8015d430(u32 mail) { TaskMails::Send(mail); }
u32 DSPCheckMailToDSP_8015d3fc() { return 0; }
u32 DSPCheckMailFromDSP_8015d40c() { return TaskMails::Waiting(); }
u32 DSPReadMailFromDSP_8015d41c() { return TaskMails::Take(); }
