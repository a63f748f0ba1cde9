// Guest memory in the console's layout, all zero at the start of each test.
#pragma once

#include <gtest/gtest.h>

#include "guest_memory.h"

class ConsoleMemory : public testing::Test {
 protected:
  void SetUp() override { Memory::Init(Memory::Config::WiiDefaults()); }
  void TearDown() override { Memory::ClearDeferredReads(); }
};
