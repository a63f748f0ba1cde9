// The best score, in the console's flash memory, and the one console setting that the game reads.
#include "io_requests.h"
#include "result_block.h"

namespace {

// The file.
constexpr u32 kSave = 0x80623800;
constexpr u32 kSaveMagic = 0x4C475356;  // "LGSV"
constexpr u32 kVersion = 1;
enum SaveOffset : u32 {
  kMagicWord = 0x00,
  kVersionWord = 0x04,
  kBest = 0x08,
  kRounds = 0x0C,
  kDigest = 0x2C,
  kSize = 0x40,
};

constexpr u32 kDigestContext = kSave + 0x40;
constexpr u32 kFreshDigest = kSave + 0x60;
constexpr u32 kDigestSize = kSize - kDigest;

constexpr u32 kSettings = 0x90210000;
constexpr u32 kSettingsSize = 0x4000;

enum SaveState : u32 { kNone, kWasRead, kWasWritten, kRefused };

void CopyText(u32 to, u32 from) {
  for (u32 letter = lbz(from);; letter = lbz(++from)) {
    stb(to++, letter);
    if (letter == 0) return;
  }
}

// Of everything before the digest's own place.
void HashSave(CpuContext* c, u32 digest) {
  const u32 vectors = Io::OwnPlace() + Io::kVectors;
  const u32 words[] = {kSave, kDigest, kDigestContext, 28, digest, kDigestSize};
  for (u32 i = 0; i < 6; ++i) sw(vectors + i * 4, words[i]);
  Io::Request(c, IoCommand::kIoctlv, lw(Io::kHashDevice), {0, 1, 2, vectors});
}

bool SaveIsSound(CpuContext* c) {
  if (lw(kSave + kMagicWord) != kSaveMagic || lw(kSave + kVersionWord) != kVersion) return false;
  HashSave(c, kFreshDigest);
  for (u32 i = 0; i < kDigestSize; i += 4) {
    if (lw(kFreshDigest + i) != lw(kSave + kDigest + i)) return false;
  }
  return true;
}

void EmptySave() {
  for (u32 i = 0; i < kSize; i += 4) sw(kSave + i, 0);
  sw(kSave + kMagicWord, kSaveMagic);
  sw(kSave + kVersionWord, kVersion);
}

// All of it under another name, so that the old save stays whole until the new one is.
bool WriteNewSave(CpuContext* c) {
  constexpr u32 kCreateFile = 9;
  constexpr u32 kAttributesSize = 0x4C;
  const u32 input = Io::OwnPlace() + Io::kInput;
  CopyText(input + 6, kNewSavePath);
  const u32 created = Io::Request(c, IoCommand::kIoctl, lw(Io::kFileSystem),
                                  {kCreateFile, input, kAttributesSize, 0, 0});
  if (Io::Failed(created)) return false;
  const u32 file = Io::Open(c, kNewSavePath, 2);
  if (Io::Failed(file)) return false;
  const u32 written = Io::Request(c, IoCommand::kWrite, file, {kSave, kSize});
  Io::Close(c, file);
  return written == kSize;
}

bool ReplaceSave(CpuContext* c) {
  constexpr u32 kRename = 8;
  const u32 input = Io::OwnPlace() + Io::kInput;
  CopyText(input, kNewSavePath);
  CopyText(input + 0x40, kSavePath);
  return !Io::Failed(
      Io::Request(c, IoCommand::kIoctl, lw(Io::kFileSystem), {kRename, input, 0x80, 0, 0}));
}

bool SameText(u32 a, u32 b, u32 length) {
  for (u32 i = 0; i < length; ++i) {
    if (lbz(a + i) != lbz(b + i)) return false;
  }
  return true;
}

}  // namespace

// r3 = the best score so far; 0 without a sound save. A damaged one stays until the next is
// written.
G(80012620) {
  const Frame frame(c, 0x20);
  EmptySave();
  u32 state = kNone;
  const u32 file = Io::Open(c, kSavePath, 1);
  if (!Io::Failed(file)) {
    const u32 length = Io::Request(c, IoCommand::kRead, file, {kSave, kSize});
    Io::Close(c, file);
    state = length == kSize && SaveIsSound(c) ? kWasRead : kRefused;
    if (state == kRefused) EmptySave();
  }
  sw(Result::kSaveState, state);
  sw(Result::kBestScore, lw(kSave + kBest));
  r(3) = lw(kSave + kBest);
}

// Saves r3 as the best score, after a round in which it was reached. r3 = 1: it is on the disc
G(80012630) {
  const Frame frame(c, 0x20);
  sw(kSave + kBest, r(3));
  sw(Result::kBestScore, r(3));
  sw(kSave + kRounds, lw(kSave + kRounds) + 1);
  HashSave(c, kSave + kDigest);
  const bool saved = WriteNewSave(c) && ReplaceSave(c);
  if (saved) sw(Result::kSaveState, kWasWritten);
  r(3) = saved ? 1 : 0;
}

// r3 = 1 when the player's screen is 16:9, 0 when it is 4:3
G(800126A0) {
  constexpr u32 kNameLength = 6;
  const Frame frame(c, 0x20);
  const u32 file = Io::Open(c, kSettingsPath, 1);
  u32 length = 0;
  if (!Io::Failed(file)) {
    length = Io::Request(c, IoCommand::kRead, file, {kSettings, kSettingsSize});
    Io::Close(c, file);
  }
  r(3) = 1;
  for (u32 at = kSettings; at + kNameLength < kSettings + length; ++at) {
    if (!SameText(at, kAspectSetting, kNameLength)) continue;
    r(3) = lbz(at + kNameLength);
    return;
  }
}
