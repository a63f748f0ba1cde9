// Where the game was when it called, for reports of its mistakes.
#pragma once

#include "cpu_context_scope.h"

// All zero when no guest code runs.
inline CpuContext Caller() { return g_currentCpuContext ? *g_currentCpuContext : CpuContext{}; }
