// Copies of the frame buffer: into textures, and to the screen, which ends the frame.
#include "bridge/frame_buffer_copies.h"

#include <cstring>

#include "bridge/guest_write_generations.h"
#include "bridge/renderer_frame.h"
#include "drifmoor/gx/functions.h"
#include "drifmoor/gx/library_state.h"
#include "drifmoor/gx/paced_presentation.h"
#include "drifmoor/os/passing_time.h"
#include "drifmoor/plain_call.h"
#include "gx/gx_control.h"
#include "gx/gx_copy.h"
#include "gx/gx_texture.h"
#include "memory/guest_pointer.h"
#include "ochre.h"
#include "overlay/settings_overlay.h"

namespace {

// Stays set between copies, so the game can repeat CopyTex without describing source and target
// again.
struct TextureCopy {
  u16 left, top, width, height;
  KelvaneRawBp::Registers::ColorCopy target;
};
TextureCopy g_textureCopy{};

// All zero where the game gives no table.
template <typename Table>
void ReadTable(u32 address, Table& table) {
  // An address that gives no pointer leaves the table untouched, which is why callers zero theirs
  // first.
  if (const u8* source = GuestToHostPtr(address, sizeof table))
    std::memcpy(&table, source, sizeof table);
}

}  // namespace

void GX__SetCopyFilter_8016fa40(u32 antialias, u32 samplePattern, u32 verticalFilter, u32 filter) {
  u8 pattern[12][2] = {}, weights[7] = {};
  ReadTable(samplePattern, pattern);
  ReadTable(filter, weights);
  GXSetCopyFilter(antialias != 0, pattern, verticalFilter != 0, weights);
}

void GX__SetDispCopyFrame2Field_8016f5f8(u32 mode) {
  GXSetDispCopyFrame2Field(mode);
  WithGxData([&](GuestGxData gx) {
    // The mode lands in bits 12 and 13: mode 3 gives 0x3000 and the other bits stay. The same bits
    // of the texture word are cleared, as the field mode concerns copies to the screen alone.
    gx.DisplayCopyControl() = WithBits(gx.DisplayCopyControl(), 12, 2, mode);
    gx.TextureCopyControl() = WithBits(gx.TextureCopyControl(), 12, 2, 0);
  });
}

void GX__SetCopyClamp_8016f618(u32 clamp) {
  GXSetCopyClamp(clamp);
  WithGxData([&](GuestGxData gx) {
    // One clamp setting serves both kinds of copy, so bits 0 and 1 change in both words.
    gx.DisplayCopyControl() = WithBits(gx.DisplayCopyControl(), 0, 2, clamp);
    gx.TextureCopyControl() = WithBits(gx.TextureCopyControl(), 0, 2, clamp);
  });
}

void GX__ClearBoundingBox_8016fecc() {
  GXClearBoundingBox();
  NoteRegistersWritten();
}

// ---- Into textures

void GX__SetTexCopySrc_8016f478(u32 left, u32 top, u32 width, u32 height) {
  TextureCopy& copy = g_textureCopy;
  // The renderer takes 16 bits for each, so higher bits are dropped: 0x10280 becomes 0x280.
  copy.left = static_cast<u16>(left);
  copy.top = static_cast<u16>(top);
  copy.width = static_cast<u16>(width);
  copy.height = static_cast<u16>(height);
}

void GX__SetTexCopyDst_8016f4dc(u32 width, u32 height, u32 format, u32 halfSize) {
  const u16 columns = static_cast<u16>(width), rows = static_cast<u16>(height);
  // The size is that of one level without mipmaps, measured on the target's dimensions and not on
  // the source rectangle.
  g_textureCopy.target = {.format = format,
                          .bytes = GXGetTexBufferSize(columns, rows, format, false, 0),
                          .width = columns,
                          .height = rows,
                          .halfScale = halfSize != 0};
}

// Uses whatever SetTexCopySrc and SetTexCopyDst left last, so both must come first. A canonical
// address of 0x00500000 becomes 0x80500000.
void GX__CopyTex_8016fd74(u32 destination, u32 clear) {
  const auto& [left, top, width, height, target] = g_textureCopy;
  // Where texture objects look for it.
  const u32 address = CanonicalizeGxMainRamAddress(destination) | 0x80000000;
  GX_HLE_KelvaneCopyColorTexture(address, left, top, width, height, target, clear != 0);
}

// ---- To the screen

void GX__CopyDisp_8016fc38(u32, u32 clear) {
  EnsureOchreFrameActive();
  // Earlier draws have to be finished before the buffer is copied. The overlay comes after the
  // copy and before the presentation.
  GXDrawDone();
  ochre_stream_sync();
  GXCopyDisp(nullptr, clear != 0);
  settings_overlay::Draw();
  PresentPaced();
  // Alarms and retraces served during the wait may wake threads; those run here, when the frame
  // has been handed over.
  RunWokenThreads();
}
