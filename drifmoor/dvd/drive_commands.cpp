// The commands below the disc library, which it gives to the drive.
#include "bridge/guest_write_generations.h"
#include "drifmoor/dvd/disc_copy.h"
#include "drifmoor/dvd/functions.h"
#include "drifmoor/guest_callback.h"
#include "guest_memory.h"
#include "ios/guest_buffers.h"
#include "ios/title_identity.h"

namespace {

// Game code, publisher.
void WriteDiscId(u32 address) {
  Memory::Write32(address, CurrentVrkTitleIdLo());
  Memory::Write16(address + 4, 0x3031);
}

bool ReadHeader(u32 destination, u32 length) {
  if (!IsGuestBuffer(destination, length)) {
    ReportDvdReadError("<synthetic disc header>", 0, length,
                       "DVD read destination is outside guest memory");
    return false;
  }
  // The caller lets only reads of 32 bytes or more come here, so the six bytes of the id fit.
  WriteDiscId(destination);
  GxNotifyGuestRamDmaWrite(destination, length);
  return true;
}

bool Read(u32 destination, u32 length, u32 offset) {
  constexpr u32 kHeaderBytes = 32;
  // Nothing to read counts as done, even at a place where no file lies.
  if (length == 0) return true;
  // Only a read of at least 32 bytes from offset 0 gets the header made here. A shorter one is
  // looked up among the files.
  if (offset == 0 && length >= kHeaderBytes) return ReadHeader(destination, length);
  const DiscPlace place = FindDiscPlace(offset);
  if (!place.file) {
    ReportDvdReadError("<unmapped DVD offset>", offset, length,
                       "absolute DVD read offset is not mapped to a host file");
    return false;
  }
  // The position is below the size, or 0 in an empty file, so the subtraction can't wrap. A sum of
  // position and length could.
  if (length > place.file->size - place.position) {
    ReportDvdReadError(place.file->path, place.position, length,
                       "requested range extends beyond the indexed DVD file");
    return false;
  }
  return CopyFromDisc(*place.file, place.position, destination, length);
}

}  // namespace

// The disc is in the drive, and its table in memory, before the game starts.
void DVDInit_8015EA1C() {}
u32 DVDLowInit_80164848() { return 1; }
u32 DVDCheckDevice_801643FC() { return 1; }
u32 DVDLowClearCoverInterrupt_80166964() { return 1; }

u32 DVDLowRead_80166330(u32 destination, u32 length, u32 offset, u32 callback) {
  constexpr u32 kDone = 1, kError = 2;
  const bool done = Read(destination, length, offset);
  // The callback runs on failure too, and before this function returns, so the game must be ready
  // for it when it calls.
  CallBack(callback, done ? kDone : kError);
  return done;
}

u32 DVDLowInquiry_80165A30(u32 driveInfo) {
  // Without a record to fill, the answer is still 1.
  if (driveInfo != 0) Memory::Write32(driveInfo + 0x0C, 0);
  return 1;
}

u32 DVDLowReadDiskID_80164AAC(u32 discId) {
  if (discId == 0) return 1;
  WriteDiscId(discId);
  Memory::Write8(discId + 6, 1);
  return 1;
}
