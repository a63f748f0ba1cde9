// What the file library sets up when the game starts it.
#include "drifmoor/guest_call.h"
#include "drifmoor/guest_field.h"
#include "drifmoor/nand/functions.h"
#include "drifmoor/nand/library_types.h"
#include "drifmoor/os/guest_text.h"
#include "guest_dispatch.h"
#include "ios/guest_buffers.h"
#include "ios/nand_files.h"
#include "ios/nand_log.h"
#include "ios/nand_paths.h"
#include "ios/title_identity.h"

namespace {

constexpr u32 kCurrentFolder = 0x80346D20;
constexpr Field<u32> kLibraryState{0x80386848};

// Words in the small data of the calling code.
struct FileSystemLibrary {
  // The words lie below r13, so each accessor subtracts its distance from it. DeviceName answers a
  // bare address because a text goes there and not a word.
  u32 base;  // r13

  u32 DeviceName() const { return base - 29400; }
  Field<u32> Open() const { return {base - 29408}; }
  Field<u32> ArenaLow() const { return {base - 25620}; }
  Field<u32> ArenaHigh() const { return {base - 25616}; }
  Field<u32> HeapReady() const { return {base - 25744}; }
  Field<u32> HeapBase() const { return {base - 25740}; }
  Field<u32> SavedArenaLow() const { return {base - 25732}; }
  Field<u32> SavedArenaHigh() const { return {base - 25728}; }
  Field<u32> Heap() const { return {base - 25724}; }
};

// A call of the game's own code that leaves the caller's registers alone, but for the answer.
u32 CallGuest(CpuContext* context, u32 function, u32 first, u32 second) {
  const CpuContext before = *context;
  context->gpr[3] = first;
  context->gpr[4] = second;
  context->lr = 0x80169BCC;
  InvokeIndirectCpu(function, context);
  // r3 carries the first argument in and the answer out, so the answer is taken before r3 is put
  // back.
  const u32 result = context->gpr[3];
  for (const u32 index : {3, 4, 5}) context->gpr[index] = before.gpr[index];
  context->lr = before.lr;
  return result;
}

// The memory that requests are built in comes from the front of the game's arena.
void MakeHeap(CpuContext* context, FileSystemLibrary library) {
  constexpr u32 kHeapBytes = 5440, kCreateHeap = 0x801949B8, kSetArenaLow = 0x80193040;
  const u32 low = library.ArenaLow(), high = library.ArenaHigh();
  // ISFS_OpenLib and NANDInit both come through here. Once HeapReady is set, a second start must
  // not take another piece of the arena.
  if (low == 0 || low >= high || library.HeapReady() != 0) return;
  library.SavedArenaLow() = low;
  library.SavedArenaHigh() = high;
  // Rounds up to 32 bytes: 0x80400001 becomes 0x80400020. The sum has 64 bits because 0xFFFFFFF0
  // would wrap to 0 in 32 and pass the next check; here it becomes 0x100000000 and fails it.
  const u64 start = (u64{low} + 31) & ~31ull;
  // Without enough room HeapReady stays 0, so a later start tries again.
  if (start + kHeapBytes > high) return;
  const u32 heap = static_cast<u32>(start);
  library.HeapBase() = heap;
  library.Heap() = CallGuest(context, kCreateHeap, heap, kHeapBytes);
  // CallGuest has restored r4 by now, so the second argument is the value that the caller had
  // there.
  CallGuest(context, kSetArenaLow, heap + kHeapBytes, context->gpr[4]);
  library.HeapReady() = 1;
}

void ISFS_OpenLib_Initialize(CpuContext* context) {
  CreateDirectoryPath(BuildHostNandPath(TitleDataFolder()));
  const FileSystemLibrary library{context->gpr[13]};
  constexpr char kDevice[] = "/dev/fs";
  // The size counts the zero byte: seven characters and the end, eight bytes.
  WriteGuestBytes(library.DeviceName(), sizeof kDevice, kDevice, sizeof kDevice);
  library.Open() = 1;
  MakeHeap(context, library);
}

}  // namespace

void ISFS_OpenLib_HLE_80169BCC(CpuContext* context) {
  const GuestCall call(context);
  ISFS_OpenLib_Initialize(g_currentCpuContext);
  call.Return(0);
}

s32 NANDInit_HLE() {
  const GuestCall call(GetPersistentCpuContext());
  ISFS_OpenLib_Initialize(g_currentCpuContext);
  WriteGuestText(kCurrentFolder, TitleDataFolder());
  kLibraryState = 2;
  return kNandOk;
}

s32 NANDGetCurrentDir_HLE(u32 buffer) {
  if (buffer == 0) return kNandInvalid;
  WriteGuestText(buffer, TitleDataFolder());
  return kNandOk;
}

// The two sizes only reach the log. The answer is 0 for whatever is asked, and nothing is written
// when the buffer is refused.
s32 NANDCheck_HLE(u32 blockSize, u32 blocks, u32 answer) {
  if (!IsGuestBuffer(answer, 4)) {
    LogNandError("NANDCheck",
                 "FAILED: invalid four-byte result buffer 0x%08X (blockSize=%u blockCount=%u)",
                 answer, blockSize, blocks);
    return kNandInvalid;
  }
  Memory::Write32(answer, 0);
  return kNandOk;
}
