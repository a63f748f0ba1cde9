// Start of the library, and what the game waits for. There is no FIFO and no pixel engine: the
// game's own words about them are kept in order, and all waits are over at once.
#include <cstdio>
#include <cstring>

#include "bridge/draw_preparation.h"
#include "bridge/gx_gpu_thread.h"
#include "drifmoor/gx/display_lists.h"
#include "drifmoor/gx/functions.h"
#include "drifmoor/gx/library_state.h"
#include "drifmoor/os/functions.h"
#include "drifmoor/os/os_records.h"
#include "drifmoor/plain_call.h"
#include "gx/gx_control.h"
#include "gx/gx_pixel.h"
#include "memory/guest_pointer.h"

namespace {

// The call is what matters, and it runs during static initialization, before the game can write to
// the stream. The comma's `true` merely gives the variable a value.
const bool g_writesStreamHere = (GxGpuThread::LeaveDecodingToCallers(), true);

constexpr u32 kGxData = 0x803437C0;
constexpr u32 kFifo = 0x80343740;
constexpr Field<u8> kDrawDone{0x803867D8};
constexpr Field<u32> kFifoThread{0x803867C4};

// Both ends are included, so equal arguments clear one word.
void Clear(u32 first, u32 last) {
  for (u32 word = first; word <= last; word += 4) Memory::Write32(word, 0);
}

struct Interrupt {
  u32 number;
  u32 handler;  // of the game
  u32 maskBit;
};
constexpr Interrupt kCommandProcessor{17, 0x8016C668, 0x4000};
constexpr Interrupt kToken{18, 0x8016ECCC, 0x1000};
constexpr Interrupt kFinish{19, 0x8016ED94, 0x2000};

void Install(const Interrupt& interrupt) {
  __OSSetInterruptHandler_801a65f8_hle(interrupt.number, interrupt.handler);
  __OSUnmaskInterrupts_801a69bc_hle(interrupt.maskBit);
}

// The record is cleared first, since what follows writes nonzero values into it.
void InitGxData() {
  Clear(kGxData, kGxData + GuestGxData::kSize - 4);
  for (const u32 word : {0x80343DA4, 0x80343DA8, 0x80343DBC}) Memory::Write32(word, 0);
  Memory::Write8(0x80343DB8, 0);
  Memory::Write8(0x80343DB9, 1);
  Memory::Write8(0x80343DBA, 1);
  // From here on WithGxData finds a record; before, it does nothing.
  kGxDataAddress = kGxData;

  // Registers under their numbers.
  Memory::Write32(kGxData + 0x07C, 0x22000000);
  Memory::Write32(kGxData + 0x170, 0x27000000);
  Memory::Write32(kGxData + 0x174, 0x0F0000FF);
  const GuestGxData gx{kGxData};
  for (u32 coord = 0; coord < GX_MAX_TEXCOORD; ++coord) {
    // The top byte is the register's number, even for S and odd for T: coordinate 2 gets 0x34 and
    // 0x35.
    gx.TexCoordScaleS(coord) = (0x30 + 2 * coord) << 24;
    gx.TexCoordScaleT(coord) = (0x31 + 2 * coord) << 24;
  }
}

void InitFifo() {
  Install(kCommandProcessor);
  kFifoThread = kCurrentThread;
  // One word only, so the thread just stored at 0x803867C4 stays.
  Clear(0x803867C0, 0x803867C0);
  Clear(0x80343DC0, 0x80343E04);
  Memory::Write16(0x803867B0, 0);
}

// The result points into guest memory, so the game and the host library share one FIFO object.
GXFifoObj* HostFifo(u32 address) {
  return reinterpret_cast<GXFifoObj*>(GuestToHostPtr(address, sizeof(GXFifoObj)));
}

}  // namespace

// The order matters: PEInit sets its bits through WithGxData, which needs the address that
// InitGxData stores.
u32 GX__Init_8016b850(u32 buffer, u32 size) {
  GXInit(GuestToHostPtr(buffer, size), size);
  GxStream::KeepAlphaCompare();
  InitGxData();
  // A recorder left from an earlier start would keep diverting stores into its list.
  ForgetDisplayList();
  InitFifo();
  GX__SetCPUFifo_8016c94c(kFifo);
  GX__SetGPFifo_8016cb2c(kFifo);
  __GX__PEInit_8016ee14();
  std::fprintf(stderr, "[gx] GX initialized, FIFO at 0x%08X (base=0x%08X size=0x%08X)\n", kFifo,
               buffer, size);
  return kFifo;
}

void __GX__PEInit_8016ee14() {
  Install(kToken);
  Install(kFinish);
  Memory::Write32(0x803867D0, 0);
  // The upper bits of the half word stay as they are.
  WithGxData([](GuestGxData gx) { gx.PixelEngine() = gx.PixelEngine() | 0xF; });
}

void GX__SetCPUFifo_8016c94c(u32 fifo) { GXSetCPUFifo(HostFifo(fifo)); }
void GX__SetGPFifo_8016cb2c(u32 fifo) { GXSetGPFifo(HostFifo(fifo)); }
void GX__GetCPUFifo_8016cf10(u32 target) {
  // Without a valid target or a CPU FIFO nothing is copied. The target may be the current FIFO
  // itself, hence memmove.
  GXFifoObj* copy = HostFifo(target);
  if (const GXFifoObj* fifo = GXGetCPUFifo(); copy && fifo)
    std::memmove(copy, fifo, sizeof(GXFifoObj));
}

// ---- Waits

void GX__DrawDone_8016eab0() {
  // Zero while the draws finish; the handler, called directly in place of an interrupt, then sets
  // 1. Game code that polls the flag after this call finds it set. It is the same function whose
  // guest address kFinish installs.
  kDrawDone = 0;
  GXDrawDone();
  GX__FinishInterruptHandler_8016ed94(0, 0);
}
void GX__FinishInterruptHandler_8016ed94(u32, u32) {
  // Sets bit 3 again, one of the four that PEInit sets.
  WithGxData([](GuestGxData gx) { gx.PixelEngine() = gx.PixelEngine() | 8; });
  kDrawDone = 1;
}
void GX__PixModeSync_8016eb70() {
  GXPixModeSync();
  NoteRegistersWritten();
}

// ---- Registers that the console's library writes late. The renderer's own does so by itself.

void GX__SetDirtyState_8016ee78() {
  WithGxData([](GuestGxData gx) { gx.DirtyState() = 0; });
}
void GX__SetDrawSync_8016ed08(u32) {
  // Goes through the game's own entry point, so both clear DirtyState alike.
  GX__SetDirtyState_8016ee78();
  NoteRegistersWritten();
}
void __GX__SetSUTexRegs_801712f0() { __GX__FlushTextureState_80171c28(); }
void __GX__FlushTextureState_80171c28() { NoteRegistersWritten(); }

// ---- Hardware that isn't there

void __GX__InitRevisionBits_8016b720() {}
void __GX__SetTmemConfig_80171458(u32) {}
void __GX__SaveFifo_8016cdbc(u32) {}
void GX__ResetWriteGatherPipe_8016e6b0() {}
