// Packs the game's stores to the write-gather pipe into bursts of 32 bytes, as the console does,
// and writes them into the command FIFO in guest memory.
//
// Threads: main thread. The reset waits for the graphics consumer.
#pragma once

#include "platform/big_endian.h"
#include "platform/types.h"

// Where the FIFO lies: base, end and write pointer. Bit 0x20000000 of the last says that it has
// wrapped around.
enum class PiFifoRegister : u32 { Base, End, WritePointer };
u32 KelvanePiFifo(PiFifoRegister which);
void SetKelvanePiFifo(PiFifoRegister which, u32 value);

// The burst that is filling. Every word of every draw comes through here, and seven of eight only
// need room in it.
struct KelvaneFifoCapture {
  static constexpr u32 kBurst = 32;
  alignas(kBurst) u8 bytes[kBurst + 4] = {};  // the last store may stand out
  u32 count = 0;
  u32 quickEnd = 0;  // below it a word fits and the burst stays open; 0: no FIFO is set up

  bool TryTakeWord(u32 value) {
    if (count >= quickEnd) return false;
    StoreBigEndian(bytes + count, value);
    count += 4;
    return true;
  }
};
extern KelvaneFifoCapture g_kelvaneCpuFifoCapture;  // main thread

// Takes one store of 1, 2 or 4 bytes. False: no FIFO is set up, and the caller decodes the value
// itself. A full burst goes to guest memory and, when the FIFOs are linked, to the consumer.
bool KelvaneGpuTryCaptureCpuFifo(u32 value, u32 width);

// Bytes that wait for their burst to fill.
u32 KelvaneCpuFifoPendingBytes();
void ClearKelvaneCpuFifoCapture();

// The game resets the pipe: everything buffered and queued is dropped.
void ResetKelvanePiFifo();
