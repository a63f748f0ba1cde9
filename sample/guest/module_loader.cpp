// Loads relocatable modules from the disc, at any place, and connects them with the game.
#include "module_loader.h"

#include "guest_system.h"
#include "result_block.h"

namespace {

// A module's file: its image, whose addresses count from its start, then the relocations.
enum Header : u32 {
  kSectionCount = 0x08,
  kSectionTable = 0x0C,
  kProlog = 0x24,
  kEpilog = 0x28,
  kRelocations = 0x30,
  kRelocationCount = 0x34,
};
constexpr u32 kRecordSection = 2;

enum Relocation : u32 {
  kSection = 0x00,
  kOffset = 0x04,
  kType = 0x08,
  kTargetSection = 0x0C,
  kAddend = 0x10,
  kAbsoluteTarget = 0x14,
  kAbsolute = 0x18,
  kRelocationSize = 0x1C,
};
enum Type : u32 { kWord = 1, kLow = 4, kHigh = 6, kCall = 10 };

void MakeAbsolute(u32 word, u32 base) {
  if (lw(word) != 0) sw(word, lw(word) + base);
}

u32 SectionBase(u32 module, u32 section) { return lw(lw(module + kSectionTable) + section * 8); }

// A branch reaches 32 MiB. Beyond, it goes through six instructions that jump anywhere and keep all
// registers but the one for that.
u32 WriteThunk(u32 at, u32 target) {
  const u32 high = (target + 0x8000) >> 16;
  const u32 words[] = {0x91810004, 0x3D800000 | high, 0x398C0000 | (target & 0xFFFF),
                       0x7D8903A6, 0x81810004,        0x4E800420};
  for (u32 i = 0; i < 6; ++i) sw(at + i * 4, words[i]);
  return at + sizeof words;
}

bool Reaches(u32 from, u32 to) {
  const s32 distance = static_cast<s32>(to - from);
  return distance >= -0x2000000 && distance < 0x2000000;
}

// Patches one field. Returns where the next thunk may lie.
u32 Relocate(u32 module, u32 relocation, u32 thunks) {
  const u32 field = SectionBase(module, lw(relocation + kSection)) + lw(relocation + kOffset);
  u32 target = lw(relocation + kAbsolute) != 0
                   ? lw(relocation + kAbsoluteTarget)
                   : SectionBase(module, lw(relocation + kTargetSection));
  target += lw(relocation + kAddend);
  switch (lw(relocation + kType)) {
    case kWord: sw(field, target); break;
    case kLow: sth(field, target); break;
    case kHigh: sth(field, (target + 0x8000) >> 16); break;
    case kCall:
      if (!Reaches(field, target)) {
        const u32 thunk = thunks;
        thunks = WriteThunk(thunk, target);
        target = thunk;
      }
      sw(field, (lw(field) & 0xFC000003) | ((target - field) & 0x03FFFFFC));
      break;
    default: break;
  }
  return thunks;
}

}  // namespace

// Links the module file at r3 to where it lies.
G(80012674) {
  const Frame frame(c, 0x10);
  const u32 module = r(3);
  for (const u32 word : {kSectionTable, kProlog, kEpilog, kRelocations})
    MakeAbsolute(module + word, module);
  for (u32 i = 0; i < lw(module + kSectionCount); ++i)
    MakeAbsolute(lw(module + kSectionTable) + i * 8, module);
  const u32 end = lw(module + kRelocations) + lw(module + kRelocationCount) * kRelocationSize;
  u32 thunks = end;
  for (u32 at = lw(module + kRelocations); at < end; at += kRelocationSize)
    thunks = Relocate(module, at, thunks);
  r(3) = module;
  r(4) = thunks - module;
  CALL(804DF8F4);
}

// Loads module file r3 to place r4, links it there and starts it. r3 = its record, 0 when the disc
// hasn't got it
G(80012670) {
  const Frame frame(c, 0x20);
  const u32 module = r(4);
  CALL(80012664);
  if (r(3) == 0) return;
  r(3) = module;
  CALL(80012674);
  ICALL(lw(module + kProlog));
  sw(Result::kModuleBinds, lw(Result::kModuleBinds) + 1);
  r(3) = SectionBase(module, kRecordSection);
}

// Ends the module at place r3. Its memory is free afterwards.
G(80012680) {
  const Frame frame(c, 0x20);
  const u32 epilog = lw(r(3) + kEpilog);
  r(3) = SectionBase(r(3), kRecordSection);
  ICALL(epilog);
}

// Called by modules that start and end. r3 = the module's record
G(80012690) {
  for (u32 i = 0; i < Module::kMost; ++i) {
    const u32 slot = Module::kRecords + i * 4;
    if (lw(slot) != 0) continue;
    sw(slot, r(3));
    return;
  }
}
G(80012694) {
  for (u32 i = 0; i < Module::kMost; ++i) {
    const u32 slot = Module::kRecords + i * 4;
    if (lw(slot) == r(3)) sw(slot, 0);
  }
}
