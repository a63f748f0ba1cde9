// Until the mixer is built: the game's sound goes nowhere.
#include "audio/audio_dma.h"
#include "audio/ax_dsp_hle.h"

u16 Audio_HLE_KelvaneDspDmaRead(u32) { return 0; }
void Audio_HLE_KelvaneDspDmaWrite(u32, u16) {}
void Audio_HLE_KelvaneDspDmaReset() {}
void Audio_HLE_PollDeferred() {}
void Audio_HLE_Poll(CpuContext*) {}

void AxDspHle::InitKelvaneMicrocode(u32) {}
void AxDspHle::Stop() {}
void AxDspHle::SendMailToDSP(u32) {}
// No mail ever waits, so a caller that checks first never gets to read the 0 below.
bool AxDspHle::CheckMailFromDSP() { return false; }
u32 AxDspHle::ReadMailFromDSP() { return 0; }
// The hook is dropped, not stored: no mix completes here that could call it.
void AxDspHle::SetMixCompletionHook(void (*)()) {}
void AxDspHle::ShutdownMixWorker() {}
