/*
 * Turns the game's copy registers into records for the renderer's stream. The trigger's bit 0x4000
 * picks the path: a screen buffer when set, a texture when clear. Rectangle, destination and flags
 * are read from the registers before the record is emitted, and the Perform functions take them
 * from the record, not from the registers. A screen copy also carries its submit time and tells
 * the video side which buffer is ready. Settings that are not supported throw before a record is
 * emitted.
 */
#include "bridge/frame_buffer_copies.h"

#include <atomic>
#include <cstdio>
#include <set>
#include <stdexcept>
#include <tuple>

#include "bridge/copy_destinations.h"
#include "bridge/gx_stream.h"
#include "bridge/input_latency.h"
#include "bridge/renderer_frame.h"
#include "bridge/vi_state.h"
#include "diagnostics/performance_counters.h"
#include "diagnostics/trace_budget.h"
#include "gx/gx_copy.h"
#include "memory/guest_pointer.h"
#include "memory/system_registers.h"
#include "ochre.h"

using namespace KelvaneRawBp;

namespace {

constexpr u32 kClear = 0x800;
constexpr u32 kToScreen = 0x4000;
constexpr u32 kUnscaled = 0x100;

struct Rectangle {
  u16 left, top, width, height;
};

Rectangle SourceRectangle() {
  const auto [left, top] = DecodePair(g_kelvaneRawBp.values[kCopySource]);
  // The register holds the last column and row counted from the corner, so 639 and 479 mean 640 by
  // 480.
  const auto [lastColumn, lastRow] = DecodePair(g_kelvaneRawBp.values[kCopySize]);
  return {left, top, static_cast<u16>(lastColumn + 1), static_cast<u16>(lastRow + 1)};
}

// The register counts in units of 32 bytes: 0x8000 becomes guest address 0x80100000.
u32 Destination() { return g_kelvaneRawBp.values[kCopyDestination] << 5 | 0x80000000; }

void CopyToScreenBuffer(u32 trigger) {
  // Checked before the frame is started or a record emitted, so a refused copy leaves nothing half
  // done.
  if ((g_kelvaneRawBp.values[kCopyScale] & 0x1FF) != kUnscaled) {
    throw std::runtime_error(
        "Kelvane raw XFB copy uses a vertical scale not yet verified by this adapter");
  }
  EnsureOchreFrameActive();
  const auto [left, top, width, height] = SourceRectangle();
  const u32 destination = Destination();
  // One unit of the stride is 16 pixels, so 0x28 gives 640. The mask keeps the low ten bits of the
  // register.
  const u16 copyWidth = (g_kelvaneRawBp.values[kCopyStride] << 4) & 0x3FF0;
  const bool clear = (trigger & kClear) != 0;
  // The host pointer is looked up for a single byte. The guest address travels beside it, because
  // the video side is told about buffers by that address.
  KelvaneGxStream::Emit(
      KelvaneGxStream::XfbCopy{.destination = GuestToHostPtr(destination, 1),
                               .submitNanos = KelvaneInputLatency::DecodingSubmitTime(),
                               .frameBuffer = destination,
                               .visibleLines = KelvaneViVisibleLines(height),
                               .left = left,
                               .top = top,
                               .width = width,
                               .height = height,
                               .copyWidth = copyWidth,
                               .clear = clear});
  ochre_stream_flush();
  g_ochreFrameHadWork = true;
  static TraceBudget trace(24);
  if (trace.Take()) {
    std::fprintf(
        stderr,
        "[gx] [kelvane-raw-xfb-copy] destination=0x%x trigger=0x%x width=%u height=%u pitch=%u "
        "clear=%d\n",
        destination, trigger, width, height, copyWidth, clear ? 1 : 0);
  }
}

// Catches only to print the registers behind the refusal; the same exception then goes on to the
// caller.
Registers::ColorCopy DecodeOrReport(u32 trigger) {
  const auto& values = g_kelvaneRawBp.values;
  try {
    return g_kelvaneRawBp.DecodeColorCopy();
  } catch (const std::runtime_error&) {
    std::fprintf(stderr,
                 "[gx] [kelvane-raw-texture-copy-rejected] trigger=0x%x pe=0x%x stride_word=0x%x "
                 "source_xy=0x%x source_wh=0x%x\n",
                 trigger, values[kPixelControl], values[kCopyStride], values[kCopySource],
                 values[kCopySize]);
    throw;
  }
}

void TraceTextureCopy(u32 trigger, const Rectangle& source, const Registers::ColorCopy& copy) {
  const auto [left, top, width, height] = source;
  static TraceBudget edgeTrace(8);
  // Finds copies that reach past column 640, such as left 600 with width 64, which ends at 664.
  if (left + width > 640 && edgeTrace.Take()) {
    std::fprintf(stderr,
                 "[gx] [kelvane-a8-right-edge-copy] left=%u top=%u width=%u height=%u bytes=%u "
                 "tail_policy=clamp-to-edge\n",
                 left, top, width, height, copy.bytes);
  }
  static u64 knownFormats = 0;
  // One bit for each format, so each is reported once. The shift binds tighter than the &, and a
  // format must be below 64 to have a bit: 0x27 uses bit 39.
  if ((knownFormats >> copy.format & 1) != 0) return;
  knownFormats |= u64{1} << copy.format;
  std::fprintf(
      stderr,
      "[gx] [kelvane-copy-format-submitted] format=0x%x trigger=0x%x width=%u height=%u bytes=%u\n",
      copy.format, trigger, width, height, copy.bytes);
}

void CopyToTexture(u32 trigger) {
  const Rectangle source = SourceRectangle();
  const auto [left, top, width, height] = source;
  static TraceBudget trace(32);
  // Printed before decoding, so that a copy which is then refused still shows its rectangle and
  // destination.
  if (trace.Take()) {
    std::fprintf(
        stderr,
        "[gx] [kelvane-raw-texture-copy] destination=0x%x trigger=0x%x stride_word=0x%x left=%u "
        "top=%u width=%u height=%u\n",
        Destination(), trigger, g_kelvaneRawBp.values[kCopyStride], left, top, width, height);
  }
  const Registers::ColorCopy copy = DecodeOrReport(trigger);
  static TraceBudget halfTrace(16);
  if (copy.halfScale && halfTrace.Take()) {
    std::fprintf(stderr,
                 "[gx] [kelvane-raw-half-scale-copy] source=%ux%u destination=%ux%u bytes=%u\n",
                 width, height, copy.width, copy.height, copy.bytes);
  }
  GX_HLE_KelvaneCopyColorTexture(Destination(), left, top, width, height, copy,
                                 (trigger & kClear) != 0);
  // Comes after the copy, so a format is reported as submitted only when nothing above has thrown.
  TraceTextureCopy(trigger, source, copy);
}

// With the performance trace: each kind of copy once.
void TraceShape(const Rectangle& source, const Registers::ColorCopy& copy, bool clear) {
  if (!KelvanePerformance::Enabled()) return;
  using Shape = std::tuple<u16, u16, u16, u16, u16, u16, u32, bool, bool>;
  // Left allocated on purpose: without a destructor it stays usable while the process shuts down.
  static auto& shapes = *new std::set<Shape>;
  const auto [left, top, width, height] = source;
  // Bounds both the output and the memory. Once 128 shapes are known, new ones pass without a
  // line.
  if (shapes.size() >= 128) return;
  if (!shapes
           .insert({left, top, width, height, copy.width, copy.height, copy.format, copy.halfScale,
                    clear})
           .second) {
    return;
  }
  std::fprintf(
      stderr,
      "[gx] [kelvane-screen-copy-shape] source=%u,%u,%u,%u destination=%ux%u format=%u half=%d "
      "clear=%d\n",
      left, top, width, height, copy.width, copy.height, copy.format, copy.halfScale ? 1 : 0,
      clear ? 1 : 0);
}

// A register that gives no value reads as 0, which the callers treat like any other number.
u32 VideoRegister(u32 offset) { return ReadKelvaneSystem16(0xCC002000 + offset).value_or(0); }

void TraceVisibleLines(u32 timing, u32 configuration, u32 copyHeight, u32 lines) {
  // The first member starts at a value that no 16-bit register can have, so the first call is
  // printed.
  static std::tuple<u32, u32, u32> last{~0u, 0, 0};
  // Only these three are compared. A change of the buffer addresses alone, which are printed too,
  // gives no new line.
  if (last == std::tuple(timing, configuration, copyHeight)) return;
  last = {timing, configuration, copyHeight};
  std::fprintf(
      stderr,
      "[gx] [kelvane-vi-visible] vtr=0x%x dcr=0x%x tfbl=0x%x%x vto=0x%x%x acv=%u copy_height=%u "
      "presented_lines=%u\n",
      timing, configuration, VideoRegister(0x1C), VideoRegister(0x1E), VideoRegister(0x0C),
      VideoRegister(0x0E), timing >> 4 & 0x3FF, copyHeight, lines == 0 ? copyHeight : lines);
}

}  // namespace

// Starts from the lines of a whole picture and falls back to one field when the copy is shorter.
// With 240 active lines, interlaced, a copy of 528 gives 480 and a copy of 240 gives 240. A copy
// of 200 is shorter than the field as well and gives 0, for all its lines.
u32 KelvaneViVisibleLines(u32 copyHeight) {
  constexpr u32 kNonInterlaced = 4;
  const u32 timing = VideoRegister(0), configuration = VideoRegister(2);
  // Bits 4 to 13 hold the active lines of one field, so an interlaced picture has twice as many.
  const u32 active = timing >> 4 & 0x3FF;
  u32 lines = (configuration & kNonInterlaced) != 0 ? active : active * 2;
  if (copyHeight < lines) lines = active;  // one field is copied at a time
  // Must follow the fallback above; tested earlier, a copy of one field would give 0 instead of
  // the field's lines.
  if (lines > copyHeight) lines = 0;
  // Receives the final count, in which 0 is printed as the copy's full height.
  TraceVisibleLines(timing, configuration, copyHeight, lines);
  return lines;
}

void CopyFrameBuffer(u32 trigger) {
  if ((trigger & kToScreen) != 0) {
    CopyToScreenBuffer(trigger);
  } else {
    CopyToTexture(trigger);
  }
}

void GX_HLE_KelvaneCopyColorTexture(u32 destination, u16 left, u16 top, u16 width, u16 height,
                                    const Registers::ColorCopy& copy, bool clear) {
  // Lives until the function returns, so the measurement covers the lookup and the emitting as
  // well.
  const KelvanePerformance::Measurement measurement(KelvanePerformance::color_copy);
  TraceShape({left, top, width, height}, copy, clear);
  if (ochre_draw_dump_active()) {
    std::fprintf(stderr, "[gx] [dump-copy] format=%u source=%u,%u,%u,%u destination=0x%x\n",
                 copy.format, left, top, width, height, destination);
  }
  // Looked up for the whole size of the copy. Address 0 or a range outside guest memory gives
  // null.
  u8* host = GuestToHostPtr(destination, copy.bytes);
  EnsureOchreFrameActive();
  KelvaneGxStream::Emit(KelvaneGxStream::TexCopy{.destination = host,
                                                 .format = copy.format,
                                                 .left = left,
                                                 .top = top,
                                                 .width = width,
                                                 .height = height,
                                                 .copyWidth = copy.width,
                                                 .copyHeight = copy.height,
                                                 .halfScale = copy.halfScale,
                                                 .clear = clear});
  // Only a destination in guest memory is remembered. The record is emitted either way, and with
  // it the request to clear.
  if (host != nullptr) RememberEfbCopyDestination(destination, copy.bytes);
  g_ochreFrameHadWork = true;
}

namespace KelvaneGxStream {

void Perform(const TexCopy& record) {
  GXCopyTexWithParams(record.destination, record.clear, record.left, record.top, record.width,
                      record.height, record.copyWidth, record.copyHeight, GXTexFmt{record.format},
                      record.halfScale);
}

void Perform(const XfbCopy& record) {
  GXCopyDispTrackedWithParams(record.destination, record.clear, record.visibleLines, record.left,
                              record.top, record.width, record.height, record.copyWidth,
                              record.height);
  // The record's submit time is put in place just for NoteXfbCopy, and the previous one returns
  // afterwards. Without that, commands decoded after this copy would be timed with the record's
  // value.
  const s64 before = KelvaneInputLatency::DecodingSubmitTime();
  KelvaneInputLatency::SetDecodingSubmitTime(record.submitNanos);
  KelvaneInputLatency::NoteXfbCopy();
  KelvaneInputLatency::SetDecodingSubmitTime(before);
  // The buffer is announced by its guest address, and only after the copy call above has been
  // made.
  VI_HLE_SetXfbReady(record.frameBuffer);
  VI_HLE_NoteKelvaneXfbCopied(record.frameBuffer);
}

}  // namespace KelvaneGxStream
