// Guest memory with the console's hardware registers.
#pragma once

#include "interrupts/register_window.h"
#include "tests/memory/console_memory.h"

class ConsoleRegisters : public ConsoleMemory {
 protected:
  void SetUp() override {
    InstallRegisterWindow();
    ConsoleMemory::SetUp();
  }
};
