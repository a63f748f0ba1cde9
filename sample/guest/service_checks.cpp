// The seventh stage: the disc's files, relocatable modules and the best score.
#include "disc_files.h"
#include "guest_assets.h"
#include "io_requests.h"
#include "module_loader.h"
#include "result_block.h"
#include "sample_calls.h"

namespace {

constexpr u32 kLoaderStack = 0x81680000;
constexpr u32 kLoaderPriority = 15;  // ahead of the game, which has little to do meanwhile

void CheckAssets(CpuContext* c) {
  r(3) = Io::kLoaderThread;
  r(4) = 0x80012660;
  r(5) = 0;
  r(6) = kLoaderStack;
  r(7) = kLoaderPriority;
  CALL(80012110);
  while (lhz(Io::kLoaderThread + Thread::kState) != Thread::kEnded) {
    r(3) = kRetraceQueue;
    CALL(80012130);
  }
  Check(c, 0x701, lw(Disc::kAssetsLoaded), Assets::kSize);
  // The executable has the same art in it.
  u32 differences = 0;
  for (u32 at = 0; at < Assets::kSize; at += 4) {
    if (lw(Disc::kAssets + at) != lw(Assets::kEmbedded + at)) ++differences;
  }
  Check(c, 0x702, differences, 0);

  r(3) = kSavePath;  // which is not on the disc
  CALL(80012640);
  Check(c, 0x703, r(3), 0);
}

void CheckModule(CpuContext* c, u32 id, u32 file, u32 place, u32 colour) {
  r(3) = file;
  r(4) = place;
  CALL(80012670);
  const u32 record = r(3);
  Check(c, id, lw(Module::kRecords), record);
  ICALL(lw(record + Module::kDraw));
  Check(c, id + 1, r(3), colour);
  r(3) = place;
  CALL(80012680);
  Check(c, id + 2, lw(Module::kRecords), 0);
}

void CheckBestScore(CpuContext* c) {
  CALL(80012620);
  const u32 best = r(3);
  if (Option(c, kAutopilotOption) == 0) return;  // a player's save is no place for checks
  r(3) = best + 10;
  CALL(80012630);
  Check(c, 0x721, r(3), 1);
  CALL(80012620);
  Check(c, 0x722, r(3), best + 10);
}

}  // namespace

G(800126B0) {
  const Frame frame(c, 0x20);
  CheckAssets(c);
  CheckModule(c, 0x711, kCometsName, Module::kNearPlace, 0xFFD080FF);
  CheckModule(c, 0x714, kTitleName, Module::kNearPlace, 0x80C0FFFF);
  CheckModule(c, 0x717, kCometsName, Module::kFarPlace, 0xFFD080FF);
  CheckBestScore(c);
}
