// What the functions of the file library take and answer.
#pragma once

#include <filesystem>
#include <optional>

#include "drifmoor/guest_field.h"

enum NandResult : s32 {
  kNandOk = 0,
  kNandShadowInTheWay = -1,  // an interrupted safe write left it, and it can't be removed
  kNandExists = -6,
  kNandInvalid = -8,  // an argument, or a file that isn't open
  kNandNotFound = -12,
  kNandFailed = -64,  // the host's file system refused
};

// The game's record of a file that it has open.
struct NANDFileInfo {
  enum Handle : u8 {
    kOpen = 1,
    kClosed = 2,
    kSafelyOpen = 3,
    kSafelyClosed = 4,
    kSafelyOpenToo = 5,  // another form of the safe open, of the game's own
    kSafelyClosedToo = 6,
  };

  u32 address;

  Field<s32> Fd() const { return {address}; }
  Field<u8> Access() const { return {address + 0x88}; }
  Field<u8> State() const { return {address + 0x8A}; }
};

// The host path of a console path in guest memory. Nothing when there is no text at the address.
std::optional<std::filesystem::path> ReadNandPath(u32 address);
