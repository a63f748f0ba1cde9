// Keeps a damaged copy of the game's system save from being read as if it were a valid one.
//
// Nothing is ever changed or deleted here: the game is told that there is no save, or that reading
// failed, and the player what to back up.
#pragma once

#include <filesystem>
#include <optional>

#include "platform/types.h"

namespace RuntimeNandSave {

enum class Contents { Missing, Blank, HasData, Unreadable };  // blank: empty or nothing but zeros
Contents InspectFile(const std::filesystem::path& path);

enum class Verdict { Pass, BlankSave, CannotInspect, ShadowHoldsData };
// Only opens for reading (access mode 1) of the system save are ever refused.
Verdict CheckRead(const std::filesystem::path& path, u32 accessMode);

}  // namespace RuntimeNandSave

// The write shadow: games whose file library runs on the host (drifmoor/nand) first write a save
// under this name beside it. An interrupted one leaves it behind.
std::filesystem::path SafeTempPathFor(const std::filesystem::path& path);

// The answer that refuses the open, after a line for the player; nothing when it may go on.
std::optional<s32> NandCheckSystemSaveRead(const char* tag, const std::filesystem::path& path,
                                           u32 accessMode);
