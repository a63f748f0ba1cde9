// Until the graphics bridge is built: commands and pictures go nowhere, and nothing ever waits.
#include "bridge/gx_fifo.h"
#include "bridge/gx_gpu_thread.h"
#include "bridge/gx_stream.h"
#include "bridge/guest_write_generations.h"
#include "diagnostics/fatal_report.h"
#include "graphics_hooks.h"
#include "video/frame_presentation.h"

void GxNotifyGuestRamDmaWrite(u32, u32) {}

void GX_HLE_FIFO_Write8(u32) {}
void GX_HLE_FIFO_Write16(u32) {}
void GX_HLE_FIFO_Write32(u32) {}
void GX_HLE_FIFO_WriteFloat(f32) {}
void GX_HLE_FIFO_WriteBurst(const u8*, u32) {}
void GX_HLE_KelvaneDrawDone(CpuContext*) {}

// Always at a boundary: the writes above keep nothing, so no command can be left half received,
// and a caller that waits for this goes on at once.
bool GX_HLE_KelvaneFifoAtBoundary() { return true; }
void GX_HLE_KelvaneResumeFifo() {}
void GX_HLE_KelvaneResetFifo() {}

// These answers belong together: no thread is enabled, no caller is on it, and it counts as idle,
// so waiting for it ends at once.
bool GxGpuThread::Enabled() { return false; }
bool GxGpuThread::OnGpuThread() { return false; }
bool GxGpuThread::Idle() { return true; }
void GxGpuThread::SubmitBurst(const u8*) {}
void GxGpuThread::NoteBreakpointReported() {}
void GxGpuThread::Shutdown() {}
// Lock and Sync take hold of nothing, so holding one excludes nobody.
GxGpuThread::Lock::Lock() {}
GxGpuThread::Lock::~Lock() {}
GxGpuThread::Sync::Sync() {}
GxGpuThread::Sync::~Sync() {}

void PrepareFrameAtRetrace() {}
void PresentAtRetrace(u32, bool, bool) {}
void PresentNotedCopy() {}
bool PresentSequenceActive() { return false; }
void VI_HLE_SetXfbReady(u32) {}
void VI_HLE_NoteKelvaneXfbCopied(u32) {}
void VI_HLE_PresentFrame(bool, bool) {}
void BeginNextOchreFrameWithRetry(u32) {}
void ProcessOchreEvents(const OchreEvent*) {}
// The one body here with an effect: closing the window must still end the process, with 0 as its
// code.
void ExitForOchreWindowClose() { RuntimeCrash::EndProcessNow(0); }

void GxGuestWrite::InstallOchreHooks() {}
void KelvaneGxStream::Install() {}
