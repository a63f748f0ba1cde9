// Where the game begins: it fills the words that its operating system shares with the host, runs
// its stages and returns the number of failed checks.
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

// The last stage to run: a test may want the game to end before its later ones.
u32 LastStage(CpuContext* c) {
  constexpr u32 kAll = 8;
  const u32 last = Option(c, kStageOption);
  return last != 0 ? last : kAll;
}

void EndStage(CpuContext* c, u32 stage) {
  sw(Result::kStage, stage);
  Print(c, kStageText, stage, lw(Result::kChecksFailed));
}

void PrintResults(CpuContext* c) {
  for (u32 i = 0; i < Result::kWords; ++i) Print(c, kResultText, i * 4, lw(Result::kBlock + i * 4));
}

}  // namespace

G(80006320) {
  const Frame frame(c, 0x20);
  FillSystemWords(c);
  sw(Result::kMagicWord, Result::kMagic);

  const u32 last = LastStage(c);
  CALL(80012000);
  CALL(80012010);
  CALL(80012030);
  EndStage(c, 1);
  if (last >= 2) {
    CALL(80012180);
    EndStage(c, 2);
  }
  if (last >= 3) CALL(80012604);  // all later stages end in a game, which keeps its best score
  if (last >= 4) {
    CALL(80012360);
    EndStage(c, 4);
  }
  if (last >= 6) {
    CALL(80012530);
    EndStage(c, 6);
  }
  if (last >= 7) {
    CALL(800126B0);
    EndStage(c, 7);
  }
  if (last >= 8 && IsTestRun(c)) CALL(800126C0);
  if (last >= 3) {
    r(3) = last >= 5 ? 2 : 1;  // the sky and the orb alone, or the whole garden
    CALL(80012190);
    EndStage(c, last);
  }

  PrintResults(c);
  r(3) = lw(Result::kChecksFailed);
}
