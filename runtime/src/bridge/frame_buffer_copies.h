// Copies of the frame buffer that the game starts: to its screen buffers and into textures.
//
// Threads: the decoding one.
#pragma once

#include "bridge/bp_registers.h"

// `trigger`: the value of the register that starts a copy. What cannot be copied faithfully throws
// std::runtime_error.
void CopyFrameBuffer(u32 trigger);

void GX_HLE_KelvaneCopyColorTexture(u32 destination, u16 left, u16 top, u16 width, u16 height,
                                    const KelvaneRawBp::Registers::ColorCopy& copy, bool clear);

// Of a display copy with this height, the lines that the video hardware would show; 0: all.
u32 KelvaneViVisibleLines(u32 copyHeight);
