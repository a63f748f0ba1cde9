// Runs the sample game's first stage on guest memory alone: processor, memory and calls.
#include <gtest/gtest.h>

#include <cstdlib>

#include "embedded_image.h"
#include "guest_dispatch.h"
#include "guest_memory.h"
#include "interrupts/register_window.h"
#include "sample/guest/result_block.h"

namespace {

TEST(SampleSelfChecks, FirstStagePasses) {
  setenv("OXBARROW_SAMPLE_STAGE", "1", 1);
  InstallRegisterWindow();
  Memory::Init(Memory::Config::WiiDefaults());
  Memory::Write32(0x80000000, 0x5158374E);  // the disc's name, which the start-up leaves there
  InitializeDataSections();
  TranslatedFunctionRegistry::Finalize();

  CpuContext* context = GetPersistentCpuContext();
  InitializePersistentCpuContext();
  context->gpr[1] = 0x81700000;
  InvokeIndirectCpu(0x80006320, context);

  EXPECT_EQ(Memory::Read32(Result::kMagicWord), Result::kMagic);
  EXPECT_GE(Memory::Read32(Result::kChecksRun), 37u);
  EXPECT_EQ(Memory::Read32(Result::kChecksFailed), 0u)
      << "first: id " << std::hex << Memory::Read32(Result::kFirstFailed) << " value "
      << Memory::Read32(Result::kFirstFailedValue);
  EXPECT_EQ(context->gpr[3], 0u);
  EXPECT_EQ(context->gpr[1], 0x81700000u);
}

}  // namespace
