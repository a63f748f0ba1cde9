/*
 * Diverts the game's pipe stores into a display list in guest memory. Begin fills the list's FIFO
 * fields, which the game can read, and a host-side recording that Record advances with each batch
 * of bytes. It then saves the CPU FIFO and points it at the list. End undoes this in turn and
 * publishes the recording's cursor and count, so each Begin needs its End.
 */
#include "drifmoor/gx/display_lists.h"

#include <cstring>

#include "bridge/gx_fifo.h"
#include "drifmoor/gx/functions.h"
#include "drifmoor/gx/library_state.h"
#include "gx/gx_control.h"
#include "interrupts/interrupts.h"

namespace {

constexpr u32 kSavedGxData = 0x80344110;
constexpr u32 kSavedFifo = 0x80344710;

// The game's view of the list.
struct ListFifo {
  static constexpr u32 kAddress = 0x80344090;
  static constexpr Field<u32> kBase{kAddress};
  static constexpr Field<u32> kTop{kAddress + 0x04};
  static constexpr Field<u32> kSize{kAddress + 0x08};
  static constexpr Field<u32> kReadPointer{kAddress + 0x18};
  static constexpr Field<u32> kWritePointer{kAddress + 0x14};
  static constexpr Field<u32> kCount{kAddress + 0x1C};
  static constexpr Field<u8> kOverflow{kAddress + 0x20};
};

// The cursor runs from base to base + size; the end itself is allowed until one more byte arrives.
struct Recording {
  u32 base;
  u32 size;
  u32 cursor;
  u32 count;
};
Recording g_recording;

// What doesn't fit starts again at the front, and the game learns that the list is broken.
void Record(const u8* bytes, u32 count) {
  Recording& list = g_recording;
  for (u32 i = 0; i < count; ++i) {
    // Tested before the store, so an exact fit is no overflow: with 32 bytes, the 33rd sets the
    // flag and lands at base.
    if (list.cursor - list.base == list.size) {
      ListFifo::kOverflow = 1;
      list.cursor = list.base;
    }
    Memory::Write8(list.cursor++, bytes[i]);
  }
  list.count += count;
}

void CopyGxData(u32 target, u32 source) {
  std::memcpy(Memory::GetPointer(target, GuestGxData::kSize),
              Memory::GetPointer(source, GuestGxData::kSize), GuestGxData::kSize);
}

}  // namespace

void ForgetDisplayList() { g_gxFifoRecorder = nullptr; }

void GX__BeginDisplayList_80172e00(u32 list, u32 size) {
  WithGxData([&](GuestGxData gx) {
    gx.DirtyState() = 0;
    // Saved before InDisplayList is set, so the copy describes the state outside the list.
    if (gx.SaveOnDisplayList() != 0) CopyGxData(kSavedGxData, gx.address);
    ListFifo::kTop = list + size - 4;
    ListFifo::kCount = 0;
    ListFifo::kBase = list;
    ListFifo::kSize = size;
    ListFifo::kWritePointer = list;
    ListFifo::kReadPointer = list;
    ListFifo::kOverflow = 0;
    gx.InDisplayList() = 1;
    g_recording = {list, size, list, 0};
    // Without a recorder the count stays 0, and End returns that.
    g_gxFifoRecorder = list != 0 && size != 0 ? Record : nullptr;
    GXFlush();
    GX__GetCPUFifo_8016cf10(kSavedFifo);
    GX__SetCPUFifo_8016c94c(ListFifo::kAddress);
  });
}

u32 GX__EndDisplayList_80172eb4() {
  GXFlush();
  GX__SetCPUFifo_8016c94c(kSavedFifo);
  WithGxData([](GuestGxData gx) {
    if (gx.SaveOnDisplayList() != 0) {
      // Status bits raised while recording must survive the restore.
      const u32 status = gx.Status();
      CopyGxData(gx.address, kSavedGxData);
      gx.Status() = status;
    }
    gx.InDisplayList() = 0;
  });
  if (g_gxFifoRecorder != nullptr) {
    g_gxFifoRecorder = nullptr;
    ListFifo::kWritePointer = g_recording.cursor;
    ListFifo::kCount = g_recording.count;
  }
  return ListFifo::kOverflow == 0 ? u32{ListFifo::kCount} : 0;
}
