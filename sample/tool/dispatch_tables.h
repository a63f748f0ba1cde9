// The generated units through which the runtime finds the guest functions: declarations, the stub
// traits, sixteen registration tables, the sorted dispatch table and the symbol map.
#pragma once

#include "tool/function_list.h"

void WriteDispatchTables(const FunctionList& list, const std::filesystem::path& folder);
