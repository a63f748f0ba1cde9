// Numbers that the guest looks up because its processor has no functions for them.
#include <numbers>

#include "tool/art/art.h"
#include "tool/art/image.h"

void AddTables(AssetPack& pack) {
  // One turn in 1,024 steps, 0x4000 = 1.
  BigEndianBytes sine;
  for (u32 i = 0; i < 1024; ++i)
    sine.Put(static_cast<s16>(std::lround(0x4000 * std::sin(2 * std::numbers::pi * i / 1024))));
  pack.Add("SineTable", sine.Bytes());

  // How fast a 64-sample cycle is played for notes 36 to 99, with 16 fraction bits.
  BigEndianBytes ratios;
  for (u32 note = 36; note < 100; ++note) {
    const f64 pitch = 440 * std::exp2((note - 69.0) / 12);
    ratios.Put(static_cast<u32>(std::lround(pitch * 64 / 32000 * 65536)));
  }
  pack.Add("NoteRatios", ratios.Bytes());
}

AssetPack BuildArt() {
  AssetPack pack;
  AddPictures(pack);
  AddFont(pack);
  AddIsland(pack);
  AddInstruments(pack);
  AddSong(pack);
  AddTables(pack);
  return pack;
}
