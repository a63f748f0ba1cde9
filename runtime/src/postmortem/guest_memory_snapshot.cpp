// The raw images of guest memory beside a crash file.
#include <algorithm>
#include <fstream>

#include "config/config_places.h"
#include "diagnostics/fatal_report.h"
#include "guest_memory.h"
#include "postmortem/guest_state_dump.h"

namespace {

void WriteSnapshot(std::ostream& log, const char* name, const std::filesystem::path& path,
                   u32 address, u64 size) {
  std::ofstream file(path, std::ios::binary | std::ios::trunc);
  // In pieces: a slow disc takes a minute for all of it.
  constexpr u64 kPiece = 1 << 20;
  const char* const bytes = reinterpret_cast<const char*>(Memory::GetPointer(address, size));
  for (u64 done = 0; done < size && file; done += kPiece) {
    file.write(bytes + done, static_cast<std::streamsize>(std::min(kPiece, size - done)));
    RuntimeCrash::NoteReportProgress();
  }
  file.close();
  log << "[runtime] " << name << " snapshot written to " << RuntimeConfigFile::PathToUtf8(path)
      << (file ? "" : " (write failed)") << std::endl;
}

}  // namespace

void SystemBridge::WriteGuestMemorySnapshot(std::ostream& log, const std::filesystem::path& path) {
  constexpr u32 kMem1Size = 0x1800000;
  constexpr u32 kMem2Size = 0x8000000;
  if (Memory::Contains(0x80000000, kMem1Size)) {
    WriteSnapshot(log, "MEM1", path, 0x80000000, kMem1Size);
  }
  // Half of it on a console of the first series.
  for (const u32 size : {kMem2Size, kMem2Size / 2}) {
    if (!Memory::Contains(0x90000000, size)) continue;
    std::filesystem::path second = path;
    second += ".mem2";
    WriteSnapshot(log, "MEM2", second, 0x90000000, size);
    return;
  }
}
