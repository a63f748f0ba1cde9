/*
 * Each function takes one way out of the game. FatalScreen and Panic first lay texts in the game's
 * memory and pass arguments in registers; the others call their entry directly.
 */
#include "endings.h"

#include "drifmoor/gx/entries.h"
#include "drifmoor/os/entries.h"
#include "program.h"

namespace {

constexpr u32 kText = kGameData;
constexpr u32 kFileName = kGameData + 0x100;

}  // namespace

void FatalScreen(CpuContext* context) {
  StoreText(kText, "The disc could not be read.");
  // The PowerPC convention passes the first arguments in registers 3, 4 and 5.
  context->gpr[3] = 0x80600200;
  context->gpr[4] = 0x80600204;
  context->gpr[5] = kText;
  OSFatal_HLE_801a4ec4(context);
}

void Halt(CpuContext*) { func_8012E5A4(); }

void Panic(CpuContext* context) {
  StoreText(kText, "no memory for %s");
  StoreText(kFileName, "heap.c");
  context->gpr[3] = kFileName;
  context->gpr[4] = 77;
  context->gpr[5] = kText;
  func_801A2660(context);
}

void Reset(CpuContext*) { func_801A8A80(); }
void CallMissingGraphics(CpuContext*) { func_8016b49c(); }
void EndWithStatus(int status) { func_801AE58C(status); }
