// Every way in which the game ends itself.
#pragma once

#include "cpu_context.h"

void FatalScreen(CpuContext* context);
void Halt(CpuContext* context);
void Panic(CpuContext* context);
void Reset(CpuContext* context);
void CallMissingGraphics(CpuContext* context);
void EndWithStatus(int status);
