// What stands written over the picture. Everything here is on a plane of 640 by 480 points.
#include <algorithm>

#include "module_loader.h"
#include "sample_calls.h"
#include "scene.h"

namespace {

using namespace Scene;

// The lowest byte is the opacity, which Write reads with colour & 255.
constexpr u32 kWhite = 0xF4F0FFFF, kWarm = 0xFFD98AFF, kCool = 0x9AD8FFFF, kSoft = 0xC8BEE0FF;

// Sets the state that DrawLetter and DrawBar rely on, so it has to run before either of them.
void BeginFlat() {
  UseHaze(false);
  // The words are bit patterns of floats: 0x3B4CCCCD is 2/640 and 0xBB888889 is -2/480. So x from
  // 0 to 640 becomes -1 to 1, and y from 0 to 480 becomes 1 to -1, with y = 0 at the top.
  Draw::Transform(0x1020, {0x3B4CCCCD, 0xBF800000, 0xBB888889, 0x3F800000, 0, 0xBF000000, 1});
  Draw::LoadMatrix(Draw::kModelMatrix, Matrix{});
  Draw::UsePlainColours(Draw::kTextureTimesColour);
  Draw::Bind(0, {Game::Asset(Assets::kFontTexture), 256, 64, 0, 0x90});
  Draw::UseBlending(Draw::kMix);
  // Without depth, whatever is drawn later covers what came before; shadows and bars depend on
  // that order.
  Draw::UseDepth(Draw::kIgnoreDepth);
}

// ---- Letters

constexpr u32 kCell = 16, kCellsInRow = 16;
constexpr f32 kAdvance = 0.74f;  // of a letter's width

// A wide screen stretches the 640 points, and letters must not follow.
f32 LetterWidth(f32 height) { return Game::wide != 0 ? height * 0.75f : height; }

void DrawLetter(u8 letter, f32 x, f32 y, f32 size, u32 colour) {
  // The mask keeps the index within 128 entries. Cell 0 draws nothing, but Write still moves on by
  // one letter, which leaves a gap.
  const u32 cell = lbz(Game::Asset(Assets::kFontCells) + (letter & 127));
  if (cell == 0) return;
  // The font has 16 cells in a row and 4 rows: cell 35 is column 3, row 2, so u = 3/16 and v =
  // 0.5.
  const f32 u = static_cast<f32>(cell % kCellsInRow) / 16,
            v = static_cast<f32>(cell / kCellsInRow) / 4;
  const f32 width = LetterWidth(size);
  Draw::Begin(Draw::kQuads, 0, 4);
  Draw::Textured({{x, y, 0}, colour, u, v});
  Draw::Textured({{x + width, y, 0}, colour, u + 1.0f / 16, v});
  Draw::Textured({{x + width, y + size, 0}, colour, u + 1.0f / 16, v + 0.25f});
  Draw::Textured({{x, y + size, 0}, colour, u, v + 0.25f});
}

// Room for 48 letters on the host's stack; Add silently drops what comes after them.
struct Line {
  u8 letters[48];
  u32 count = 0;
  void Add(u8 letter) {
    if (count < sizeof letters) letters[count++] = letter;
  }
};

// Copies a guest text up to its zero byte, which must be there: a full line doesn't end the loop.
Line TextAt(u32 text) {
  Line line;
  for (; lbz(text) != 0; ++text) line.Add(static_cast<u8>(lbz(text)));
  return line;
}

// Finds the highest power of ten in the number, then adds digits from there: 407 starts at 100 and
// gives 4, 0, 7. Zero starts at 1 and gives a single 0. Dividing the number, rather than
// multiplying the power beyond it, keeps ten-digit numbers from overflowing.
Line& AddNumber(Line& line, u32 number) {
  u32 power = 1;
  while (number / power >= 10) power *= 10;
  for (; power != 0; power /= 10) line.Add(static_cast<u8>('0' + number / power % 10));
  return line;
}

enum Alignment { kLeft, kCentre, kRight };

// With a shadow, so that it can be read on any ground.
void Write(const Line& line, f32 x, f32 y, f32 size, u32 colour, Alignment alignment = kLeft) {
  const f32 advance = LetterWidth(size) * kAdvance;
  const f32 width = static_cast<f32>(line.count) * advance;
  if (alignment == kCentre) x -= width / 2;
  if (alignment == kRight) x -= width;
  // The whole shadow comes first, so that no letter's shadow falls on its neighbour.
  for (const bool shadow : {true, false}) {
    const f32 offset = shadow ? size / 11 : 0;
    // The shadow follows the text's opacity: 255 gives a factor of 0.8, 0 gives 0, so both fade
    // out together.
    const u32 ink = shadow ? Fade(0x100818FF, static_cast<f32>(colour & 255) / 255 * 0.8f) : colour;
    for (u32 i = 0; i < line.count; ++i) {
      DrawLetter(line.letters[i], x + static_cast<f32>(i) * advance + offset, y + offset, size,
                 ink);
    }
  }
}

// Switches the texture off for the bar and on again afterwards, because letters written next need
// it.
void DrawBar(f32 left, f32 top, f32 width, f32 height, u32 colour) {
  Draw::UsePlainColours(Draw::kColourOnly);
  Draw::Begin(Draw::kQuads, 0, 4);
  Draw::Coloured({left, top, 0}, colour);
  Draw::Coloured({left + width, top, 0}, colour);
  Draw::Coloured({left + width, top + height, 0}, colour);
  Draw::Coloured({left, top + height, 0}, colour);
  Draw::UsePlainColours(Draw::kTextureTimesColour);
}

// ---- What is written when

void WriteRound() {
  Write(TextAt(kScoreText), 28, 24, 15, kSoft);
  Line score;
  Write(AddNumber(score, Game::score), 28, 40, 30, kWhite);
  // Lower than the score: the corner is where players have the frame rate shown.
  Write(TextAt(kBestText), 612, 40, 15, kSoft, kRight);
  Line best;
  // The best score climbs along as soon as the running round has passed it.
  Write(AddNumber(best, std::max<u32>(Game::best, Game::score)), 612, 56, 22, kWarm, kRight);

  // timeLeft falls below 0 after the end, and a negative float must not reach the cast to u32
  // below.
  const f32 left = std::max<f32>(Game::timeLeft, 0.0f);
  // Red in the first half of each of the last ten seconds: at 9.8 left, not at 9.3.
  const bool hurry = left < 10 && std::fmod(left, 1.0f) > 0.5f;
  Line time;
  // Rounded up, so 59.2 shows 60 and 0 appears only when the time is really over.
  Write(AddNumber(time, static_cast<u32>(std::ceil(left))), 320, 20, 30,
        hurry ? 0xFF8070FF : kWhite, kCentre);
  DrawBar(250, 54, 140, 4, 0x10081880);
  // Drawn over the dark bar of full length: 45 of 60 seconds make 105 of 140 points.
  DrawBar(250, 54, 140 * std::min(left / Game::roundTime, 1.0f), 4, hurry ? 0xFF8070FF : kCool);

  if (Game::sinceHit < 2) {
    Write(TextAt(kHitText), 320, 66, 16, Fade(0xFF8070FF, 2 - Game::sinceHit), kCentre);
  }
  if (Game::combo > 1 && Game::sinceCatch < 2) {
    // A fresh catch adds 0.25 * 60 = 15 points of size, gone after a quarter of a second. Moving
    // up by half of it keeps the middle in place: 76.5 + 41 / 2 and 84 + 26 / 2 are both 97.
    const f32 pop = std::max(0.0f, 0.25f - Game::sinceCatch) * 60;
    Line combo;
    combo.Add('X');
    Write(AddNumber(combo, Game::combo), 320, 84 - pop / 2, 26 + pop,
          Fade(kWarm, 2 - Game::sinceCatch), kCentre);
  }
}

// What the hop button does now.
void WriteInvitation(u32 text, f32 top) {
  // Swings between 0.6 and 1, so the invitation never vanishes.
  const f32 pulse = 0.8f + 0.2f * std::sin(Game::clock * 4);
  Write(TextAt(text), 322, top, 20, Fade(kWhite, pulse), kCentre);
}

void WriteTitle(u32 colour) {
  // One sway for the title and the lines under it, so they move as a block; the invitation and the
  // controls stand still.
  const f32 sway = 4 * std::sin(Game::clock * 1.2f);
  Write(TextAt(kTitleText), 326, 108 + sway, 46, colour, kCentre);
  Write(TextAt(kSubtitleText), 322, 168 + sway, 17, kSoft, kCentre);
  Write(TextAt(kLanternText), 322, 206 + sway, 13, kWarm, kCentre);
  Write(TextAt(kThornText), 322, 226 + sway, 13, 0xFF9088FF, kCentre);
  WriteInvitation(kStartText, 374);
  Write(TextAt(kControlsText), 322, 414, 14, kSoft, kCentre);
  Write(TextAt(kMoreControlsText), 322, 434, 14, kSoft, kCentre);
}

void WriteEnd() {
  Write(TextAt(Game::newBest != 0 ? kNewBestText : kTimeUpText), 324, 140, 38,
        Game::newBest != 0 ? kWarm : kWhite, kCentre);
  Line score;
  Write(AddNumber(score, Game::score), 326, 194, 56, kWhite, kCentre);
  WriteInvitation(kAgainText, 388);
}

}  // namespace

// r3 = the title's colour
G(80012460) {
  const Frame frame(c, 0x20);
  BeginFlat();
  switch (Game::phase) {
    case Game::kTitle: WriteTitle(r(3)); break;
    case Game::kOver: WriteEnd(); break;
    case Game::kPaused:
      // The round's display stays visible under the pause text.
      WriteRound();
      Write(TextAt(kPausedText), 324, 190, 40, kWhite, kCentre);
      WriteInvitation(kGoOnText, 250);
      break;
    default: WriteRound(); break;
  }
}
