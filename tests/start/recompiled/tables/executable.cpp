/*
 * Supplies the game's initialised data and the tables that describe it: sections, symbols, modules
 * and the product's name.
 */
#include "embedded_image.h"
#include "rso_modules.h"

namespace {
// Big-endian words: 1, 2 and 3 add up to the 6 that func_80006320 traps on otherwise, and the
// fourth, at 0x806781CC, is the address it calls.
constexpr u8 kData__sdata[] = {0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3, 0x80, 0x01, 0x20, 0x00};
constexpr EmbeddedSection kSections[] = {{"_sdata", 0x806781C0, kData__sdata, 16}};
}  // namespace

extern "C" void InitializeDataSections() { LoadEmbeddedSections(kSections, 1); }
extern "C" bool IsDataSectionsInitialized() { return EmbeddedSectionsLoaded(); }

const u64 kGuestMapSymbolCount = 2;
const u32 kGuestMapSymbolAddresses[] = {0x80006320, 0x80012000};
const char* const kGuestMapSymbolNames[] = {"__start", "fn_80012000"};
const char* const kVrkSetupVersion = "";

const KelvaneRsoModule* const g_kelvaneRuntimeRsoModules[] = {nullptr};
const u64 g_kelvaneRuntimeRsoModuleCount = 0;

const RuntimeProductDescriptor& RuntimeProduct::Active() {
  static constexpr RuntimeProductDescriptor descriptor{0, "Skelmar_3 PC"};
  return descriptor;
}
