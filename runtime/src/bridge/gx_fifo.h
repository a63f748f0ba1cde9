// What the register models ask of the command decoder.
#pragma once

// No packet is partly received and no draw is open.
bool GX_HLE_KelvaneFifoAtBoundary();
// The reader may go on after a breakpoint: decodes what has waited.
void GX_HLE_KelvaneResumeFifo();
// Drops everything that is buffered or waits. Call with GxGpuThread::Sync held.
void GX_HLE_KelvaneResetFifo();
