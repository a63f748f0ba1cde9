// The tracers that translated code calls, for watching the game without changing it.
//
// Each writes lines while its environment variable is set to anything, and falls silent after some
// hundred. Switched off, it costs one test of a flag. They read the context and guest memory, which
// may throw Memory::AccessViolation. Main thread.
#pragma once

#include "cpu_context.h"

// OXBARROW_TRACE_KELVANE_MOVIE_CONTROL: in the functions that start and stop the game's films.
void KelvaneTraceMovieControl(CpuContext* context, u32 function);

// OXBARROW_TRACE_KELVANE_VIDEO: around the functions of the film decoder. Of its frame function,
// OXBARROW_TRACE_KELVANE_VIDEO_FRAMES chooses one frame.
void KelvaneTraceVideo(CpuContext* context, u32 function, bool returns);

// OXBARROW_TRACE_KELVANE_RESOURCE: phase 0 when the reader of compressed files is entered, 1 and 2
// around its copy.
void KelvaneTraceResourceStream(u32 phase, u32 stream, u32 source, u32 length, u32 destination,
                                u32 limit);

// OXBARROW_TRACE_KELVANE_NAND: the same phases around the copy of save data.
void KelvaneTraceNandUsage(u32 phase, u32 source, u32 destination, u32 bytes);

// OXBARROW_TRACE_KELVANE_MII: after the search for a player's figure. `result`: its record, or 0.
void KelvaneTraceMiiLookup(u32 index, u32 result);

// One picture of a film as a reference for decoders: its compressed bytes and the three planes that
// the game made of them.
//
// OXBARROW_DUMP_KELVANE_VIDEO_FRAME begins the files' names, OXBARROW_DUMP_KELVANE_VIDEO_CALL
// chooses the call of the decoder, the 120th when unset. Lives around each call of it; throws
// std::runtime_error when the picture or the files aren't as expected.
class KelvaneVideoFrameCapture {
 public:
  explicit KelvaneVideoFrameCapture(CpuContext* context);
  void Finish(CpuContext* context) const;

 private:
  const char* prefix_ = nullptr;  // null: not this call
  u32 call_ = 0;
  u32 jpegAddress_ = 0, jpegBytes_ = 0;
  u32 yAddress_ = 0, uAddress_ = 0, vAddress_ = 0;
  u32 width_ = 0, height_ = 0;
};
