// Builds the tables that memory_inline.h looks addresses up in. All need RegionMutex.
#pragma once

namespace Memory {

void ClearFastPathTables();
// From the regions.
void BuildFastPathTables();
// Guest code or lazily produced ranges changed: brings the readable and writable tables in line.
void RefreshFastPathTables();

}  // namespace Memory
