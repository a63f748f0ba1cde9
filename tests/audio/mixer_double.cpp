/*
 * Answers the mailbox calls from plain globals: mails sent are kept in their order, and replies
 * that a test has queued come back first in, first out.
 */
#include "mixer_double.h"

#include "audio/ax_dsp_hle.h"

MixerDouble g_mixer;
void (*g_mixCompletionHook)() = nullptr;

void AxDspHle::InitKelvaneMicrocode(u32 fingerprint) { g_mixer.program = fingerprint; }
void AxDspHle::Stop() { ++g_mixer.stops; }
void AxDspHle::SendMailToDSP(u32 mail) { g_mixer.taken.push_back(mail); }
bool AxDspHle::CheckMailFromDSP() { return !g_mixer.replies.empty(); }
u32 AxDspHle::ReadMailFromDSP() {
  // There must be a reply: ask CheckMailFromDSP first.
  const u32 mail = g_mixer.replies.front();
  g_mixer.replies.pop_front();
  return mail;
}
void AxDspHle::SetMixCompletionHook(void (*hook)()) { g_mixCompletionHook = hook; }
