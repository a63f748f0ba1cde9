// Room for command bytes whose packet is not complete.
#pragma once

#include <vector>

#include "platform/types.h"

namespace GxFifoStorage {

// No packet of the console is larger.
inline constexpr u64 kMostBytes = 16 << 20;

// Makes room for `needed` bytes behind the `pending` ones at `readOffset`; may move those to the
// front. Throws std::length_error when too many would wait.
void EnsureAppendSpace(std::vector<u8>& storage, u64& readOffset, u64 pending, u64 needed);

}  // namespace GxFifoStorage
