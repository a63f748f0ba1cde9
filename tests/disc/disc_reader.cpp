// Starts the disc as the real program does and prints files the way the game gets at them: through
// the table in guest memory and reads of the drive. Arguments are paths on the disc.
#include <cstdlib>
#include <iostream>
#include <thread>

#include "config/setting_writer.h"
#include "disc/current_disc.h"
#include "disc/dvd_services.h"
#include "disc/file_system_table.h"
#include "disc/file_table.h"
#include "disc/riivolution.h"
#include "guest_memory.h"
#include "start/system_bridge.h"

namespace {

constexpr u32 kBuffer = 0x90100000;

std::string Text(u32 length) {
  const u8* bytes = Memory::GetPointer(kBuffer, length);
  return std::string(bytes, bytes + length);
}

// Both ways of reading must agree.
std::string ReadFromDrive(u64 offset, u32 length) {
  try {
    if (!DVD_HLE_ReadKelvanePartition(kBuffer, length, offset)) return "refused";
  } catch (const std::exception& error) {
    return error.what();
  }
  if (length == 0) return "";
  const std::string now = Text(length);
  Memory::Write32(kBuffer, 0);
  if (!DVD_HLE_SubmitKelvanePartitionRead(7, kBuffer, length, offset, 1'000'000))
    return "not queued";
  while (DVD_HLE_KelvaneCompletedReadCount() == 0) std::this_thread::yield();
  if (length >= 4 && Memory::Read32(kBuffer) != 0) return "arrived before it was taken";
  u32 packet = 0;
  bool succeeded = false;
  u64 remaining = 0;
  DVD_HLE_TakeCompletedKelvaneRead(packet, succeeded, remaining);
  const bool asExpected = packet == 7 && succeeded && remaining > 0 && remaining <= 1'000'000;
  return asExpected && Text(length) == now ? now : "the queued read differs";
}

}  // namespace

int main(int argc, char** argv) {
  const Memory::Config config = Memory::Config::WiiDefaults();
  Memory::Init(config);
  SystemBridge::SeedLowMemDefaults(config);
  if (const char* answer = std::getenv("DISC_TEST_ANSWER")) {
    CurrentDisc::Insert([answer](std::string_view message) {
      std::cout << "asked: " << message << std::endl;
      return std::filesystem::path(answer);
    });
    RuntimeConfigFile::FinishWritingSettings();  // as the program's end does
    return 0;
  }
  KelvanePublishDvdFst();

  const u32 table = Memory::Read32(0x80000038), size = Memory::Read32(0x8000003C);
  DiscEntry root = ParseFileTable({Memory::GetPointer(table, size), size});
  for (int i = 1; i < argc; ++i) {
    const DiscEntry* entry = FindEntry(root, argv[i]);
    std::cout << argv[i] << "=" << (entry ? ReadFromDrive(entry->offset, entry->size) : "none")
              << std::endl;
  }
  if (const auto& save = RuntimeRiivolution::GetSaveRedirect()) {
    std::cout << "save=" << save->folder.string() << " clone=" << save->clone << std::endl;
  }
  std::cout << "behind the end=" << ReadFromDrive(u64{0xFFFFFFFF} * 4, 4) << std::endl;
  std::cout << "no memory=" << DVD_HLE_ReadKelvanePartition(0x97FFFFFF, 32, 0)
            << DVD_HLE_SubmitKelvanePartitionRead(1, 0, 32, 0, 0) << std::endl;
  std::_Exit(0);  // as the program ends: the disc thread is never joined
}
