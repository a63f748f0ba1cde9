// Lookups in the generated program's sorted dispatch table. Constant data: any thread, no lock.
#pragma once

#include "translated_function_registry.h"

// The registered table, or null.
extern constinit const StaticIndirectDispatchTable* g_publishedStaticIndirectDispatchTable;

// The record at exactly this address among `count` sorted ones, or null.
const RawDispatchRecord* FindDispatchRecord(const RawDispatchRecord* records, u64 count,
                                            u32 guestAddress);

// The table's record at exactly this address, or null; a null table holds nothing. Two array
// steps lead to the address's 4 KiB page, so that the search covers only that page.
const RawDispatchRecord* FindInStaticDispatchTable(const StaticIndirectDispatchTable* table,
                                                   u32 guestAddress);
