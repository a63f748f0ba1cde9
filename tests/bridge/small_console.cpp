/*
 * Brings up guest memory, the register window and one renderer for the whole process, then feeds
 * it commands through registers and FIFO writes. Start comes first, and Reset puts memory and
 * registers back to a known state. Store queues commands, Finish drains them, and EndFrame closes
 * the frame they drew.
 */
#include "small_console.h"

#include <cstdlib>
#include <optional>

#include "bridge/guest_write_generations.h"
#include "bridge/gx_gpu_thread.h"
#include "bridge/gx_stream.h"
#include "bridge/renderer_frame.h"
#include "graphics_hooks.h"
#include "guest_memory.h"
#include "interrupts/register_window.h"
#include "video/frame_presentation.h"

namespace small_console {

test::TestRenderer& Start(const test::TestRenderer::Options& options) {
  static test::TestRenderer& renderer = [&]() -> test::TestRenderer& {
    // Window events are written to the settings.
    setenv("XDG_DATA_HOME", "/tmp/oxbarrow-bridge-test", 1);
    InstallRegisterWindow();
    Memory::Init(Memory::Config::WiiDefaults());
    SetWindowService(ServiceWindow);
    KelvaneGxStream::Install();
    ochre_set_async_decoder(std::getenv("OXBARROW_OCHRE_DECODE_THREAD") != nullptr);
    static std::optional<test::TestRenderer> started(options);
    GxGuestWrite::InstallOchreHooks();
    // As the program does it: the consumer must leave the renderer first.
    std::atexit([] {
      GxGpuThread::Shutdown();
      started.reset();
    });
    return *started;
  }();
  return renderer;
}

void Reset() {
  Memory::Init(Memory::Config::WiiDefaults());
  Memory::Write32(0xCC00300C, 0);
  Memory::Write32(0xCC003010, 0);
  Memory::Write32(0xCC003018, 1);  // drops what is still on its way
  constexpr u16 kLines = 264;      // in each of two fields
  // The line count sits above the low four bits, so 264 is written as 0x1080.
  Memory::Write16(0xCC002000, kLines << 4);
  Memory::Write16(0xCC002002, 1);
}

void LinkFifo() {
  constexpr u32 kBase = 0x00100000, kSize = 0x10000;
  Memory::Write32(0xCC00300C, kBase);
  // The end is the start of the last 32-byte burst: 0x0010FFE0.
  Memory::Write32(0xCC003010, kBase + kSize - 32);
  Memory::Write32(0xCC003014, kBase);
  Memory::Write16(0xCC000002, 0x11);  // read, linked
}

void Store(std::span<const u8> commands) {
  GX_HLE_FIFO_WriteBurst(commands.data(), static_cast<u32>(commands.size()));
}

void Finish() {
  // Eight words make 32 bytes, enough to push out a partly filled burst; the decoder skips zero
  // bytes as no-ops.
  for (int i = 0; i < 8; ++i) GX_HLE_FIFO_Write32(0);
  GX_HLE_KelvaneDrawDone(nullptr);
}

void EndFrame() {
  const GxGpuThread::Lock lock;
  ochre_end_frame();
  g_ochreFrameActive = false;
}

test::CommandBytes& CopyToScreen(test::CommandBytes& commands, u32 guestAddress) {
  // Sizes are stored less one, the address in units of 32 bytes: 0x80200000 becomes 0x10000.
  return commands.Bp(0x49, 0)
      .Bp(0x4A, 639 | 527 << 10)
      .Bp(0x4B, (guestAddress & 0x1FFFFFFF) >> 5)
      .Bp(0x4D, 640 >> 4)
      .Bp(0x4E, 0x100)
      .Bp(0x52, 0x4000);
}

}  // namespace small_console
