// Retraces without a window, for parts of the game that need none.
#include <cstdlib>

#include "video/frame_presentation.h"

std::atomic<bool> g_ochreFrameActive{false};
std::atomic<bool> g_ochreFrameHadWork{false};

void PrepareFrameAtRetrace() {}
void PresentAtRetrace(u32, bool, bool) {}
void PresentNotedCopy() {}
bool PresentSequenceActive() { return false; }
void VI_HLE_SetXfbReady(u32) {}
void VI_HLE_NoteKelvaneXfbCopied(u32) {}
void EnsureOchreFrameActive() {}
void BeginNextOchreFrameWithRetry(u32) {}
void VI_HLE_PresentFrame() {}
void ProcessOchreEvents(const OchreEvent*) {}
void ExitForOchreWindowClose() { std::abort(); }
