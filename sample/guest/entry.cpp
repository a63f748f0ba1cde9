// Where the game begins: it fills the words that its operating system shares with the host, runs its
// stages and returns the number of failed checks.
#include "guest_system.h"
#include "result_block.h"
#include "sample_calls.h"

namespace {

void FillSystemWords(CpuContext* c) {
  c->msr = 0x9032;
  sw(0x800000C0, kMainThread & 0x1FFFFFFF);  // the current context, as a physical address
  sw(0x800000D4, kMainThread);
  sw(0x800000E4, kMainThread);
  sw(0x800000C4, 0);  // no interrupt is masked
  sw(0x800000C8, 0);
  sw(0x8067E4D0, kHandlerTable);
}

// False: the player wants the game to end before this stage.
bool BeginStage(CpuContext* c, u32 stage) {
  const u32 last = Option(c, kStageOption);
  if (last != 0 && stage > last) return false;
  sw(Result::kStage, stage);
  return true;
}
void EndStage(CpuContext* c) { Print(c, kStageText, lw(Result::kStage), lw(Result::kChecksFailed)); }

void PrintResults(CpuContext* c) {
  for (u32 i = 0; i < Result::kWords; ++i) Print(c, kResultText, i * 4, lw(Result::kBlock + i * 4));
}

}  // namespace

G(80006320) {
  const Frame frame(c, 0x20);
  FillSystemWords(c);
  sw(Result::kMagicWord, Result::kMagic);

  if (BeginStage(c, 1)) {
    CALL(80012000);
    CALL(80012010);
    CALL(80012030);
    EndStage(c);
  }
  if (BeginStage(c, 2)) {
    CALL(80012180);
    EndStage(c);
  }

  PrintResults(c);
  r(3) = lw(Result::kChecksFailed);
}
