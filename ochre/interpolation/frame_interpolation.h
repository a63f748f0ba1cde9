// Pictures between two frames of the game, for displays that show more than 60 in a second.
//
// The game runs no faster. Each frame's draws are remembered with their matrices. When a frame
// ends, its draws are found again in the frame before, and each gets up to three more uniform
// blocks with matrices from between the two. `frame` then encodes the same passes once for each set
// of blocks.
//
//   begin_frame_interpolation();
//   record_interpolation_draw(...);     // any number, each perhaps continued by extend_...
//   finalize_frame_interpolation();     // before the blocks are uploaded
//   interpolated_frame_count();         // pictures to show before the real one
//
// Only perspective draws take part: menus and texts stand still. What is new, jumped or belongs to
// another scene is shown as in the real picture. docs/frame_interpolation.md tells how and why.
//
// Everything belongs to the thread that records or ends the frame, with the GPU mutex, unless a
// line says otherwise.
#pragma once

#include <array>
#include <bit>
#include <span>

#include "ochre/core/geometry.h"

struct OchreFrameInterpolationDiagnostics;

namespace ochre::gx {

// ---- The host; its functions in ochre.h call these without a lock

// 120, 180 or 240 pictures in a second; anything else switches interpolation off. The next frame
// begins with it.
void set_frame_interpolation_fps(u32 fps);
// Once for each frame, before it ends: whether the game finished it within its retrace. A late
// frame is shown alone, and when most are late, fewer pictures go between them. The game's thread.
void report_producer_paced(bool paced);
void get_frame_interpolation_diagnostics(OchreFrameInterpolationDiagnostics& diagnostics);

// ---- One frame

void begin_frame_interpolation();
// Whether draws of this frame are to be recorded.
bool frame_interpolation_records();
// How many more uniform blocks a recorded draw may take.
u32 interpolation_blocks_per_draw();

// By what a draw is known again one frame later. All four are hashes.
struct FrameInterpolationDrawIdentity {
  u64 draw = 0;  // vertices included
  u64 pipeline = 0;
  u64 textures = 0;
  u64 matrixIndices = 0;
};

// Where a draw's finished uniform block holds its matrices, in bytes.
struct InterpolatedUniformLayout {
  std::span<u8> block;  // stays until the frame's batch ends
  u32 projection = 0;
  u32 positions = 0;  // 48 for each matrix
  u32 normals = 0;
  u32 postMatrices = 0;
  u32 slot = 0;          // of the matrix that the draw uses,
  bool indexed = false;  // unless its vertices choose among the first ten
  // Matrices that project the draw's shape into a texture. Bits 0-19: from `positions` on, bits
  // 20-39: from `postMatrices` on.
  u64 projecting = 0;

  // visit(u32 offset) for each of them.
  void VisitProjecting(auto&& visit) const {
    for (u64 rest = projecting; rest != 0; rest &= rest - 1) {
      const u32 bit = static_cast<u32>(std::countr_zero(rest));
      visit(bit < 20 ? positions + bit * 48 : postMatrices + (bit - 20) * 48);
    }
  }
};

// The draw's blocks for the pictures in between; of size 0: it looks as in the real one. Bit n of
// the mask: matrix n is used, of an indexed draw.
std::array<gfx::Range, 3> record_interpolation_draw(const FrameInterpolationDrawIdentity& identity,
                                                    u16 matrixMask,
                                                    const InterpolatedUniformLayout& layout);
// The last recorded draw goes on with vertices that use these matrices.
void extend_interpolation_draw(u16 matrixMask);

// The passes can't be encoded again, since some are submitted already: the real picture is
// repeated.
void mark_frame_interpolation_replay_unsafe();
// The frame is abandoned.
void drop_pending_frame_interpolation_uniforms();

void finalize_frame_interpolation();
u32 interpolated_frame_count();  // of the finished frame
// False: the pictures in between would all be like the real one, or can't be encoded.
bool frame_interpolation_replays();

}  // namespace ochre::gx
