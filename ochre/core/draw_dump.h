// Text files that name every draw and copy of a frame, for finding out why a picture is wrong.
//
// A dump is asked for from outside and covers the next frame, or a burst of frames. The rooms that
// record a frame write their lines; the end of the frame closes the file. Nothing that is drawn
// changes.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/types.h"

namespace ochre::gfx::draw_dump {

// Any thread. Files are "<base>.draws.txt", in a burst "<base>_f0.draws.txt" and so on.
void request(std::string base, u32 frames);
// Whether the frame that is being recorded is dumped. Any thread, and costs next to nothing.
bool active();

// ---- With the GPU mutex ----

u32 take_draw_number();
u32 take_copy_number();
void write(std::string_view text);

// The frame is complete. The base path of its dump, when it had one.
std::optional<std::string> finish_frame(u32 frame);

}  // namespace ochre::gfx::draw_dump
