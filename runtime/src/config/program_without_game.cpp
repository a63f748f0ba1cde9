// Stands in for the generated program where a program has none, such as a test.
//
// It lies in an archive: a generated unit that defines these names comes into the link before it,
// and then this file stays out. One that defines only some of them collides with it, which tells
// that the generated program is not complete.
#include "embedded_image.h"

namespace {
bool g_initialized = false;  // there are no sections to copy
}
extern "C" void InitializeDataSections() { g_initialized = true; }
extern "C" bool IsDataSectionsInitialized() { return g_initialized; }

const u64 kGuestMapSymbolCount = 0;
const u32 kGuestMapSymbolAddresses[] = {0};
const char* const kGuestMapSymbolNames[] = {""};
const char* const kVrkSetupVersion = "";

const RuntimeProductDescriptor& RuntimeProduct::Active() {
  static constexpr RuntimeProductDescriptor descriptor{0, "Skelmar_3 PC"};
  return descriptor;
}
