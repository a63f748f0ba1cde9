// Reads of files, and of places on the disc.
#include <algorithm>
#include <set>
#include <stdexcept>

#include "disc/dvd_services.h"
#include "drifmoor/dvd/disc_copy.h"
#include "drifmoor/dvd/functions.h"
#include "drifmoor/guest_callback.h"
#include "drifmoor/guest_field.h"

namespace {

// What the game gets as result and in its callback. The record itself gets state -1 instead.
constexpr s32 kFailed = -3;

// Begins each record of an open file.
struct CommandBlock {
  u32 address;

  Field<s32> State() const { return {address + 0x0C}; }  // 0 done, -1 failed
  Field<u32> Transferred() const { return {address + 0x20}; }
  void Finish(s32 state, u32 bytes) const {
    // 0x24 bytes reach just behind the last field used here. A record outside memory is left out,
    // and then only the result and the callback tell how the read went.
    if (!Memory::Contains(address, 0x24)) return;
    State() = state;
    Transferred() = bytes;
  }
};

s32 Done(CommandBlock block, u32 length) {
  block.Finish(0, length);
  return static_cast<s32>(length);
}

s32 Failed(CommandBlock block) {
  block.Finish(-1, 0);
  return kFailed;
}

// For what is found wrong before the copy. CopyFromDisc reports its own failures, so after it
// Failed alone is enough.
s32 DvdReadFatal(CommandBlock block, const std::string& path, s64 offset, u32 length,
                 const char* reason) {
  ReportDvdReadError(path, offset, length, reason);
  return Failed(block);
}

// Unlike a read of an open file, a length that goes past the end of the file fails here and isn't
// cut.
s32 ReadAbsolute(CommandBlock block, u32 destination, s32 signedLength, u32 offset) {
  constexpr const char* kNowhere = "<unmapped DVD offset>";
  if (signedLength < 0) {
    return DvdReadFatal(block, kNowhere, offset, 0, "negative absolute DVD read length");
  }
  const u32 length = static_cast<u32>(signedLength);
  const DiscPlace place = FindDiscPlace(offset);
  if (!place.file) {
    return DvdReadFatal(block, kNowhere, offset, length,
                        "absolute DVD read offset is not mapped to a host file");
  }
  const u32 rest = place.file->size - place.position;
  if (length > rest) {
    return DvdReadFatal(block, place.file->path, place.position, length,
                        "requested range extends beyond the indexed DVD file");
  }
  // Length 0 at position 0x100 of a file of 0x500 bytes reads 0x400.
  const u32 wanted = length != 0 ? length : rest;
  if (!CopyFromDisc(*place.file, place.position, destination, wanted)) return Failed(block);
  return Done(block, wanted);
}

}  // namespace

void ReportDvdReadError(const std::string& path, s64 offset, u32 length,
                        const std::string& reason) {
  // The key is path and offset, so another length or reason at the same place stays silent.
  static auto& reported = *new std::set<std::pair<std::string, s64>>;
  if (!reported.insert({path, offset}).second) return;
  std::fprintf(stderr,
               "[dvd] ERROR: DVD read failed: host=\"%s\" offset=%lld (0x%llx) length=%u: %s\n",
               path.c_str(), static_cast<long long>(offset),
               static_cast<unsigned long long>(offset), length, reason.c_str());
}

bool CopyFromDisc(const DiscFile& file, u64 position, u32 destination, u32 length) {
  // Holds when the read answers false. An exception brings its own text, and one that is no
  // runtime_error goes on to the caller.
  std::string reason = "DVD read destination is outside guest memory";
  try {
    if (DVD_HLE_ReadKelvanePartition(destination, length, file.start + position)) return true;
  } catch (const std::runtime_error& error) {
    reason = error.what();
  }
  ReportDvdReadError(file.path, static_cast<s64>(position), length, reason);
  return false;
}

s32 DVDReadPrio_8015E834(u32 fileInfo, u32 destination, s32 length, s32 offset) {
  const CommandBlock block{fileInfo};
  // The record keeps the place in words of 4, so 0x1000 is byte 0x4000. It is widened first, as
  // the product may need more than 32 bits.
  const u64 start = u64{Memory::Read32(fileInfo + 0x30)} * 4;
  const DiscFile* const file = FindDiscFile(start);
  if (!file) {
    return DvdReadFatal(block, "<unresolved DVD file handle>", offset,
                        static_cast<u32>(std::max(length, 0)),
                        "DVD file info does not reference a published FST extent");
  }
  // Comes after the lookup so that the report can name the file.
  if (length < 0 || offset < 0) {
    return DvdReadFatal(block, file->path, offset, static_cast<u32>(std::max(length, 0)),
                        "negative DVD read offset or length");
  }
  // Counted from the start of the file found, which may lie before the place in the record. The
  // lookup gives no file that starts later, so this can't go below 0.
  const u64 position = start + static_cast<u32>(offset) - file->start;
  // The end itself is outside, so a read from an empty file fails with -3, even one of length 0.
  if (position >= file->size) {
    return DvdReadFatal(block, file->path, static_cast<s64>(position), static_cast<u32>(length),
                        "read offset is outside the indexed DVD file");
  }
  const u32 rest = file->size - static_cast<u32>(position);
  // 32 bytes from offset 90 of a file of 100 become 10, and 10 is what the game is told.
  const u32 wanted = std::min(static_cast<u32>(length), rest);
  if (!CopyFromDisc(*file, position, destination, wanted)) return Failed(block);
  return Done(block, wanted);
}

u32 DVD__ReadAsyncPrio_HLE_8015e74c(u32 fileInfo, u32 destination, s32 length, s32 offset,
                                    u32 callback) {
  const s32 bytes = DVDReadPrio_8015E834(fileInfo, destination, length, offset);
  // The record is finished by now, so the callback can look at it. A failure arrives as
  // 0xFFFFFFFD, which is -3.
  CallBack(callback, static_cast<u32>(bytes), fileInfo);
  return bytes >= 0;
}

u32 DVD__ReadAbsAsyncPrio_HLE_801628cc(u32 commandBlock, u32 destination, s32 length, u32 offset,
                                       u32 callback) {
  const s32 bytes = ReadAbsolute({commandBlock}, destination, length, offset);
  CallBack(callback, static_cast<u32>(bytes), commandBlock);
  // 0 bytes, as from an empty file, still count as success.
  return bytes >= 0;
}
