// What the generated program tells the runtime about its game: the executable's sections, its
// symbols, and which product this is.
//
// The generated program defines everything in the first part. It comes into the link as objects,
// not as an archive. A program without a game (a test) gets empty stand-ins from the runtime.
#pragma once

#include <string_view>

#include "platform/types.h"

// ---- Supplied by the generated program

// Copies the executable's sections into guest memory, once. Guest memory must be laid out.
extern "C" void InitializeDataSections();
extern "C" bool IsDataSectionsInitialized();

// The executable's functions by name, in strictly ascending address order. For diagnostics.
extern const u64 kGuestMapSymbolCount;
extern const u32 kGuestMapSymbolAddresses[];
extern const char* const kGuestMapSymbolNames[];

// The build's version, or "" to take it from build-fingerprint.json.
extern const char* const kVrkSetupVersion;

struct RuntimeProductDescriptor {
  u32 id;  // 0 base product, 1 the mod-distribution profile
  std::string_view displayName;
};

namespace RuntimeProduct {
const RuntimeProductDescriptor& Active();
}

// ---- Supplied by the runtime: the loader behind InitializeDataSections

struct EmbeddedSection {
  const char* name;  // "_init", "extab", ...
  u32 guestAddress;
  const u8* bytes;  // as the executable stores them, big-endian
  u64 size;
};

// The first call copies every section that has memory behind it and reports each on standard
// output; later calls do nothing, so that they cannot undo the game's own changes.
void LoadEmbeddedSections(const EmbeddedSection* sections, u64 count);
// True from the moment the first call begins.
bool EmbeddedSectionsLoaded();
