// Which host function serves a guest address.
//
// The generated program hands over its functions and one sorted dispatch table from static
// initialisers; start-up then calls TranslatedFunctionRegistry::Finalize, which checks both against
// each other and freezes them. From then on nothing changes and lookups take no lock; before, every
// operation takes the registry's mutex. Pointers to registrations are remembered for ever by the
// dispatchers once the registry is frozen.
//
// When several registrations claim an address, the higher priority wins, then the higher kind, then
// the larger tie key, then the first.
#pragma once

#include <optional>

#include "cpu_context.h"

// ---- What the generated program supplies (plain constant data, field order fixed)

enum TranslatedFunctionKind : u8 {
  kBaseTranslated = 0,  // the game's own executable
  kModTranslated = 1,
  kNative = 2,  // a host function that stands in for a guest function
};

struct BulkTranslatedFunctionRecord {
  u32 guestAddress;
  const char* name;  // null reads as ""
  TranslatedFunction hostFunction;
  u8 kind;             // TranslatedFunctionKind
  u8 noFprSave;        // 1: no register is preserved, whatever the mask says
  u32 fprSaveMask;     // bit n = fn (14..31): preserved by dispatchers around a call
  u32 priority;        // 0: the kind's default (base 0, mod 100, native 10000)
  u64 tieKey;          // decides between equal priority and kind
  u8 rawDispatchable;  // may enter the registry's own raw list
};

struct RawDispatchRecord {
  u32 guestAddress;
  TranslatedFunction hostFunction;
  u32 fprSaveMask;  // only bits 14..31 may be set
  u8 preserveGprs;  // 1: r14..r31 are put back after the call; 0 throughout the static table
};

struct StaticIndirectDispatchPage {  // one 4 KiB page of guest code
  u32 firstEntry;
  u16 entryCount;
};

struct StaticIndirectDispatchSegment {      // one top address byte
  const StaticIndirectDispatchPage* pages;  // null: no function in this segment
  u16 firstPage;                            // (address >> 12) & 0xFFF of pages[0]
  u16 pageCount;
};

struct StaticIndirectDispatchTable {
  const char* profileName;
  const StaticIndirectDispatchSegment* segments;  // exactly 256
  const RawDispatchRecord* entries;               // strictly ascending guest addresses
  u64 entryCount;
};

// Both are called from static initialisers, and may be: nothing here needs an earlier one.
void RegisterBulkTranslatedFunctions(const BulkTranslatedFunctionRecord* records, u64 count);
// One table a program. A second, different one ends the process.
void RegisterStaticIndirectDispatchTable(const StaticIndirectDispatchTable* table);

// ---- The registry

struct TranslatedFunctionInfo {
  u32 guestAddress = 0;
  const char* name = "";  // kept as a pointer: the text must live as long as the process
  u64 tieKey = 0;
  u32 priority = 0;
  u32 fprSaveMask = 0;
  TranslatedFunction hostEntry = nullptr;  // maps host code addresses back
  TranslatedFunction invoke = nullptr;     // null: cannot be called
  u8 rawDispatchable = 0;
  u8 kind = kBaseTranslated;

  // Whether dispatchers put r14..r31 back after a call: host functions know nothing of the guest's
  // calling convention. The context load returns with another guest thread's registers on purpose.
  bool PreservesGprs() const {
    constexpr u32 kNativeContextLoad = 0x801A1F58;
    return kind == kNative && guestAddress != kNativeContextLoad;
  }
};

// One remembered lookup of a thread; a null record remembers that there is none.
struct IndirectRawDispatchMemoEntry {
  u8 valid;
  u32 guestAddress;
  const RawDispatchRecord* record;
};

class TranslatedFunctionRegistry {
 public:
  static void Register(TranslatedFunctionInfo info);

  // Throws std::runtime_error when the static table and the registrations disagree; the registry
  // then stays open. A second call does nothing.
  static void Finalize();

  // True once Finalize has succeeded: answers no longer change and may be remembered.
  static bool LookupPublished() { return lookupPublished_; }

  // The winner at exactly this address, or null.
  static const TranslatedFunctionInfo* FindByAddressPtrSlow(u32 guestAddress);
  // The dispatch record at exactly this address, or null; always null before the freeze.
  static const RawDispatchRecord* FindRawByAddressPtrSlow(u32 guestAddress);
  // The same, leaving the answer in the memo slot.
  static const RawDispatchRecord* FindRawByAddressPtrMiss(u32 guestAddress,
                                                          IndirectRawDispatchMemoEntry& slot);

 private:
  static bool lookupPublished_;
};

// The function whose host code holds this address. For stack traces, any thread.
std::optional<TranslatedFunctionInfo> FindTranslatedFunctionByHostAddress(u64 hostAddress);
// The function that starts at or before this guest address, nearest first. For diagnostics.
std::optional<TranslatedFunctionInfo> FindNearestTranslatedFunction(u32 guestAddress);
