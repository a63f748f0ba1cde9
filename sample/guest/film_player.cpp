// A film player without films: the functions of the game that developers can have traced, and a
// round through all of them for the eighth stage.
#include <iterator>

#include "guest_system.h"
#include "sample_calls.h"
#include "tour.h"
#include "trace_hooks.h"

namespace {

// Records of the player, as large as the console's.
constexpr u32 kActor = Tour::kFilm;
constexpr u32 kMovie = Tour::kFilm + 0x200;  // its decoder
constexpr u32 kEvent = Tour::kFilm + 0x400;
constexpr u32 kStream = Tour::kFilm + 0x440;
constexpr u32 kFigure = Tour::kFilm + 0x480;
constexpr u32 kPicture = Tour::kFilm + 0x504;  // compressed, its size in the word before
constexpr u32 kPlanes = Tour::kFilm + 0x600;

constexpr u32 kActorMovie = 0x190, kFrameCount = 0x44, kStateWord = 0x118;

constexpr u32 kPixels = 16 * 16;

void Fill(u32 address, u32 size, u32 value) {
  for (u32 at = 0; at < size; ++at) stb(address + at, value);
}

}  // namespace

// ---- Control. r3 = the actor that shows the film

G(80259474) {  // r5 = what happened
  KelvaneTraceMovieControl(c, 0x80259474);
  sw(lw(r(3) + kActorMovie) + kStateWord, lw(r(5) + 0x18));
}
G(802598B0) {
  KelvaneTraceMovieControl(c, 0x802598B0);
  sw(lw(r(3) + kActorMovie) + kStateWord, 1);
}
G(80259978) {
  KelvaneTraceMovieControl(c, 0x80259978);
  sw(lw(r(3) + kActorMovie) + kStateWord, 0);
}
G(802599FC) {
  KelvaneTraceMovieControl(c, 0x802599FC);
  r(3) = lw(lw(r(3) + kActorMovie) + kStateWord);
}

// ---- The decoder. r3 = its record

G(804EE4A8) {
  KelvaneTraceVideo(c, 0x804EE4A8, false);
  r(3) = 1;
  KelvaneTraceVideo(c, 0x804EE4A8, true);
}
G(80353F70) {
  KelvaneTraceVideo(c, 0x80353F70, false);
  sw(r(3) + kFrameCount, 0);
  KelvaneTraceVideo(c, 0x80353F70, true);
}
G(803540A8) {
  KelvaneTraceVideo(c, 0x803540A8, false);
  sw(r(3) + kFrameCount, lw(r(3) + kFrameCount) + 1);
  KelvaneTraceVideo(c, 0x803540A8, true);
}

// Picture r3 to planes r4, r5 and r6. r3 = 0: done
G(804EB174) {
  const KelvaneVideoFrameCapture capture(c);
  KelvaneTraceVideo(c, 0x804EB174, false);
  Fill(r(4), kPixels, 0x59);
  Fill(r(5), kPixels / 4, 0x55);
  Fill(r(6), kPixels / 4, 0x56);
  r(3) = 0;
  capture.Finish(c);
  KelvaneTraceVideo(c, 0x804EB174, true);
}

// ---- Copies

// Of a compressed file. r3 = its stream
G(803BBF38) {
  const Frame frame(c, 0x20);
  KelvaneTraceResourceStream(0, r(3), 0, 0, 0, 0);
  const u32 stream = r(3);
  r(3) = kPlanes;
  r(4) = lw(stream);
  r(5) = 4;
  KelvaneTraceResourceStream(1, stream, r(4), r(5), r(3), lw(stream + 4));
  CALL(80004000);
  KelvaneTraceResourceStream(2, stream, r(4), r(5), r(3), lw(stream + 4));
}

// Of save data at r3, 64 bytes.
G(805013D4) {
  const Frame frame(c, 0x20);
  KelvaneTraceNandUsage(0, r(3), 0, 0x40);
  r(4) = r(3);
  r(3) = kPlanes;
  r(5) = 0x40;
  KelvaneTraceNandUsage(1, r(4), r(3), r(5));
  CALL(80004000);
  KelvaneTraceNandUsage(2, r(4), r(3), r(5));
}

// The player's figure number r3. r3 = its record, or 0
G(8054A6D8) {
  const u32 index = r(3);
  r(3) = index == 0 ? kFigure : 0;
  KelvaneTraceMiiLookup(index, r(3));
}

// ---- All of it, once

G(800126D0) {
  const Frame frame(c, 0x20);
  sw(kActor + kActorMovie, kMovie);
  sw(kEvent + 0x18, 3);
  const auto withActor = [c] {
    r(3) = kActor;
    r(5) = kEvent;
  };
  withActor();
  CALL(802598B0);
  withActor();
  CALL(80259474);
  withActor();
  CALL(802599FC);
  Check(c, 0x861, r(3), 3);
  withActor();
  CALL(80259978);

  r(3) = kMovie;
  CALL(804EE4A8);
  r(3) = kMovie;
  CALL(80353F70);
  r(3) = kMovie;
  CALL(803540A8);
  Check(c, 0x862, lw(kMovie + kFrameCount), 1);

  // Begin, a description of 16 by 16 points, and the start of the picture itself.
  constexpr u32 kCompressed[] = {20, 0xFFD8FFC0, 0x000B0800, 0x10001001, 0x011100FF, 0xDA000000};
  for (u32 i = 0; i < std::size(kCompressed); ++i) sw(kPicture - 4 + i * 4, kCompressed[i]);
  r(3) = kPicture;
  r(4) = kPlanes;
  r(5) = kPlanes + kPixels;
  r(6) = kPlanes + kPixels * 2;
  CALL(804EB174);
  Check(c, 0x863, lw(kPlanes + kPixels), 0x55555555);

  sw(kStream, kPicture);
  sw(kStream + 4, 4);
  r(3) = kStream;
  CALL(803BBF38);
  Check(c, 0x864, lw(kPlanes), kCompressed[1]);
  r(3) = kPicture;
  CALL(805013D4);
  Check(c, 0x865, lw(kPlanes + 4), kCompressed[2]);
  r(3) = 1;
  CALL(8054A6D8);
  Check(c, 0x866, r(3), 0);
}
