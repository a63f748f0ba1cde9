// Retraces without a window, for parts of the game that need none.
#include <cstdlib>

#include "video/frame_presentation.h"

void PrepareFrameAtRetrace() {}
void PresentAtRetrace(u32, bool, bool) {}
void PresentNotedCopy() {}
bool PresentSequenceActive() { return false; }
void VI_HLE_PresentFrame(void (*)()) {}
void ServiceWindow() {}
void ProcessOchreEvents(const OchreEvent*) {}
void ExitForOchreWindowClose() { std::abort(); }
