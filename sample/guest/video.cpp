// The picture's way to the screen: the video interface, the graphics processor's first state, and
// the end of each frame.
#include "drawing.h"
#include "guest_system.h"

namespace {

constexpr u32 kFrameBuffers[2] = {0x80700000, 0x807A0000};
constexpr u32 kNextFrameBuffer = 0x8067E710;
constexpr u32 kFifo = 0x80840000, kFifoEnd = 0x80880000;

}  // namespace

G(80012200) {
  // 480 active lines, output on.
  sth(0xCC002000, 0x0F06);
  sth(0xCC002002, 0x0001);
  PPC_WriteSpr(921, 0x0C008000);  // where the pipe is

  for (const u32 word :
       {0x00000010u, 0x01666666u, 0x02666666u, 0x03666666u, 0x04666666u, 0x20156156u, 0x213D5335u,
        0x5902ACABu, 0x2200180Cu, 0x40000017u, 0x41000118u, 0x42000000u, 0x43000000u, 0xF33F0000u,
        0xF4000000u, 0xF5000000u, 0xF1000000u, 0x28000000u, 0xC008FFFAu, 0xC108FFD0u, 0x10000000u,
        0xF6000004u, 0xF700000Eu, 0xF8000000u, 0xF900000Cu, 0xFA000005u, 0xFB00000Du, 0xFC00000Au,
        0xFD00000Eu, 0x4F00FF10u, 0x50001830u, 0x51FFFFFFu, 0x53595000u, 0x54000015u}) {
    Draw::Pixel(word);
  }
  Draw::Transform(0x101A, {0x43A00000, 0xC3700000, 0x4B7FFFFF, 0x44258000, 0x44118000, 0x4B7FFFFF});
  Draw::Transform(0x1018, {0x3CF3CF00, 0x00F3CF3C});
  Draw::Transform(0x1009, {1});
  Draw::Transform(0x1012, {0});
  // Vertices that bring all themselves: with a colour, or with a normal for the lights.
  Draw::Vertex(0x70, 0x41216009);
  Draw::Vertex(0x71, 0x41217009);
  for (const u32 format : {0u, 1u, 2u}) {
    Draw::Vertex(0x80 + format, 0x80000000);
    Draw::Vertex(0x90 + format, 0);
  }
}

// From here on the commands go through a ring in memory instead of straight to the processor.
G(80012400) {
  const u32 begin = kFifo & 0x1FFFFFFF, last = (kFifoEnd & 0x1FFFFFFF) - 0x20;
  sw(0xCC00300C, begin);
  sw(0xCC003014, begin);
  sw(0xCC003010, last);
  for (const u32 pointer : {0xCC000034u, 0xCC000038u}) {  // where to write and to read
    sth(pointer, begin & 0xFFFF);
    sth(pointer + 2, begin >> 16);
  }
  sth(0xCC000002, 0x0011);
}

// Shows what was drawn: copies it out, tells the host and waits for the processor and the next
// retrace.
G(80012230) {
  const Frame frame(c, 0x10);
  const u32 buffer = lw(kNextFrameBuffer) == kFrameBuffers[0] ? kFrameBuffers[1] : kFrameBuffers[0];
  Draw::UseDepth(Draw::kWriteDepth);
  Draw::UseBlending(Draw::kReplace);
  Draw::Pixel(0x49, 0);
  Draw::Pixel(0x4A, 479 << 10 | 639);
  Draw::Pixel(0x4B, (buffer & 0x1FFFFFFF) >> 5);
  Draw::Pixel(0x4D, 640 / 16);
  Draw::Pixel(0x4E, 0x100);
  Draw::Pixel(0x52, 0x4803);
  sw(kNextFrameBuffer, buffer);
  Draw::Flush();
  CALL(804D2644);
  r(3) = kRetraceQueue;
  CALL(80012130);
}

// The library's wait for the graphics processor, which the host does itself.
G(804D2644) { GX_HLE_KelvaneDrawDone(c); }

// The write-gather pipe's address, and a wait for it to be empty.
G(804C50C4) { r(3) = PPC_ReadSpr(921); }
G(804C50D0) { PPC_WriteSpr(921, r(3)); }
G(804D2238) {
  while ((PPC_ReadSpr(921) & 1) != 0) {
  }
}
