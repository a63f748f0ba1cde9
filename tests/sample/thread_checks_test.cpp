// Runs the sample game's second stage: threads, alarms and retraces on the real host side.
#include <gtest/gtest.h>

#include <cstdlib>
#include <iostream>

#include "embedded_image.h"
#include "guest_dispatch.h"
#include "guest_memory.h"
#include "interrupts/register_window.h"
#include "os/guest_fiber_manager.h"
#include "sample/guest/result_block.h"

namespace {

void RunGame() {
  setenv("OXBARROW_SAMPLE_STAGE", "2", 1);
  InstallRegisterWindow();
  Memory::Init(Memory::Config::WiiDefaults());
  Memory::Write32(0x80000000, 0x5158374E);  // the disc's name, which the start-up leaves there
  InitializeDataSections();
  TranslatedFunctionRegistry::Finalize();
  Fiber::GuestFiberManager::Initialize();

  CpuContext* context = GetPersistentCpuContext();
  InitializePersistentCpuContext();
  context->gpr[1] = 0x81700000;
  const CpuContextScope scope(context);
  InvokeIndirectCpu(0x80006320, context);
  EXPECT_EQ(context->gpr[1], 0x81700000u);
}

// In a child process, since the game can be started only once. Runs first, as death tests do.
TEST(SampleThreadsDeathTest, AFailingThreadEndsTheGame) {
  const auto run = [] {
    setenv("OXBARROW_SAMPLE_FAULT", "1", 1);
    try {
      RunGame();
    } catch (const std::exception& error) {
      std::cerr << "caught: " << error.what() << std::endl;
      std::_Exit(3);
    }
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(3), "caught: PowerPC trap condition fired");
}

TEST(SampleThreads, SecondStagePasses) {
  RunGame();
  EXPECT_EQ(Memory::Read32(Result::kStage), 2u);
  EXPECT_GE(Memory::Read32(Result::kChecksRun), 49u);
  EXPECT_EQ(Memory::Read32(Result::kChecksFailed), 0u)
      << "first: id " << std::hex << Memory::Read32(Result::kFirstFailed) << " value "
      << Memory::Read32(Result::kFirstFailedValue);
  EXPECT_GE(Memory::Read32(Result::kRetraces), 60u);
  EXPECT_GE(Memory::Read32(Result::kAlarms), 12u);
}

}  // namespace
