#include "small_console.h"

#include "bridge/guest_write_generations.h"
#include "bridge/gx_gpu_thread.h"
#include "bridge/gx_stream.h"
#include "graphics_hooks.h"
#include "video/frame_presentation.h"

test::TestRenderer* SmallConsole::renderer = nullptr;

void SmallConsole::SetUpTestSuite() {
  if (renderer != nullptr) return;  // shared; it goes with the process
  Memory::Init(Memory::Config::WiiDefaults());
  KelvaneGxStream::Install();
  renderer = new test::TestRenderer;
  GxGuestWrite::InstallOchreHooks();
}

void SmallConsole::SetUp() {
  ConsoleMemory::SetUp();
  Memory::Write32(0xCC00300C, 0);
  Memory::Write32(0xCC003010, 0);
  Memory::Write32(0xCC003018, 1);  // whatever the test before has left
  constexpr u16 kLines = 264;
  Memory::Write16(0xCC002000, kLines << 4);
  Memory::Write16(0xCC002002, 1);
}

void SmallConsole::LinkFifo() {
  constexpr u32 kBase = 0x00100000, kSize = 0x10000;
  Memory::Write32(0xCC00300C, kBase);
  Memory::Write32(0xCC003010, kBase + kSize - 32);
  Memory::Write32(0xCC003014, kBase);
  Memory::Write16(0xCC000002, 0x11);  // read, linked
}

void SmallConsole::Store(std::span<const u8> commands) {
  GX_HLE_FIFO_WriteBurst(commands.data(), static_cast<u32>(commands.size()));
}

void SmallConsole::Finish() {
  for (int i = 0; i < 8; ++i) GX_HLE_FIFO_Write32(0);
  GX_HLE_KelvaneDrawDone(nullptr);
}

test::Picture SmallConsole::Picture() {
  Finish();
  const GxGpuThread::Lock lock;
  renderer->EndFrame();
  g_ochreFrameActive = false;
  return renderer->FrameBuffer();
}

test::CommandBytes& CopyToScreen(test::CommandBytes& commands, u32 guestAddress, bool clear) {
  return commands.Bp(0x49, 0)
      .Bp(0x4A, 639 | 527 << 10)
      .Bp(0x4B, (guestAddress & 0x1FFFFFFF) >> 5)
      .Bp(0x4D, 640 >> 4)
      .Bp(0x4E, 0x100)
      .Bp(0x52, 0x4000 | (clear ? 0x800 : 0));
}
