// The game's relocatable modules: code that the game loads from its disc at addresses of its own
// choice, bound to its translated functions on the first call into it.
//
// Module code never holds a load-dependent address; it asks for them here, naming its module and
// the nominal address. These calls throw std::runtime_error when the module is not bound.
// Guest CPU thread only, unless said otherwise.
#pragma once

#include "cpu_context.h"

// ---- What the generated program supplies (plain constant data, field order fixed). A program
// without modules gets an empty list from the runtime.

struct KelvaneRsoSection {
  u32 nominalAddress;
  u32 size;            // 0: an empty section, which no address belongs to
  const char* sha256;  // of the bytes with every relocated field zeroed; lower-case digits
};

enum KelvaneRsoRelocationType : u32 {
  kRsoAddress32 = 1,
  kRsoAddressLow = 4,   // the low half
  kRsoAddressHigh = 6,  // the high half, for a low half that is added with its sign
  kRsoRelativeCall = 10,
};

// One field that the game's own loader patches.
struct KelvaneRsoRelocation {
  u32 section;
  u32 offset;  // of the field itself: the second half of the instruction for types 4 and 6
  u32 type;
  u32 targetSection;   // unless absolute
  s32 addend;          // the target's offset there
  u32 absoluteTarget;  // in the main executable
  u8 absolute;
};

struct KelvaneRsoFunction {
  u32 nominalAddress;
  TranslatedFunction hostFunction;
};

struct KelvaneRsoModule {
  u32 moduleId;
  u32 imageSize;
  u32 prologSection;
  u32 prologOffset;
  u32 prologSectionOffset;  // of that section's bytes in the image
  const char* name;
  const char* moduleSha256;
  const KelvaneRsoSection* sections;
  u64 sectionCount;
  const KelvaneRsoRelocation* relocations;
  u64 relocationCount;
  const KelvaneRsoFunction* functions;
  u64 functionCount;
};

static_assert(sizeof(KelvaneRsoSection) == 16 && sizeof(KelvaneRsoRelocation) == 28);
static_assert(sizeof(KelvaneRsoFunction) == 16 && sizeof(KelvaneRsoModule) == 88);

extern const KelvaneRsoModule* const g_kelvaneRuntimeRsoModules[];
extern const u64 g_kelvaneRuntimeRsoModuleCount;

// ---- Calls

// Runs the module function or branch thunk at this address, binding its module when it is the
// prolog of one that the game has just linked. False when no module has one there. Throws
// std::runtime_error when the loaded bytes are not those that were translated.
bool KELVANE_RSO_TryInvoke(u32 guestAddress, CpuContext* context);

// The game's title and menu module is loaded. Any thread.
bool KelvaneFrontEndActive();

extern "C" {
u32 PPC_RsoRuntimeAddress(u32 module, u32 nominalAddress);
u32 PPC_RsoNominalAddress(u32 module, u32 runtimeAddress);  // unchanged when in no section
// The 16-bit immediate that the game's loader patched into an instruction: kind 1 sign-extended,
// kind 3 shifted into the high half.
u32 PPC_RsoReadImmediate(u32 module, u32 nominalAddress, u32 kind);
// Follows the branch that the game's loader patched in, out of the module.
void PPC_RsoImportCall(CpuContext* context, u32 module, u32 nominalAddress);
}
