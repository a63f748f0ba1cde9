// How the game wants its pictures shown.
#include <cstdio>

#include "drifmoor/guest_call.h"
#include "drifmoor/guest_field.h"
#include "drifmoor/vi/functions.h"
#include "drifmoor/vi/video_state.h"
#include "vi.h"

namespace {

// Shared by both init entries. No setting is reset here: pending and active settings stay as they
// are, and the game gets 0.
void SeedViStateForInit(CpuContext* context, const char* name) {
  const GuestCall call(context);
  std::fprintf(stderr, "[vi] %s called: seeding VI state (HLE)\n", name);
  // Called for its side effect: the first use hooks AtRetrace into the retrace clock and publishes
  // the state.
  Video();
  call.Return(0);
}

// Extent in guest memory: 0x1A bytes of leading fields, 12 sample pairs and 7 filter weights, so
// 26 + 24 + 7 = 57.
constexpr u32 kRenderModeBytes = 57;

// The caller checks the range first. Two bytes at 0x12 are skipped, because xFBmode starts at
// 0x14.
GXRenderModeObj ReadRenderMode(u32 address) {
  const auto half = [=](u32 offset) { return Memory::Read16(address + offset); };
  GXRenderModeObj mode{.viTVmode = Memory::Read32(address),
                       .fbWidth = half(0x04),
                       .efbHeight = half(0x06),
                       .xfbHeight = half(0x08),
                       .viXOrigin = half(0x0A),
                       .viYOrigin = half(0x0C),
                       .viWidth = half(0x0E),
                       .viHeight = half(0x10),
                       .xFBmode = Memory::Read32(address + 0x14),
                       .field_rendering = Memory::Read8(address + 0x18),
                       .aa = Memory::Read8(address + 0x19),
                       .sample_pattern = {},
                       .vfilter = {}};
  // One running address serves both arrays: samples take 0x1A to 0x31, weights 0x32 to 0x38.
  u32 at = address + 0x1A;
  for (auto& sample : mode.sample_pattern) {
    for (u8& coordinate : sample) coordinate = Memory::Read8(at++);
  }
  for (u8& weight : mode.vfilter) weight = Memory::Read8(at++);
  return mode;
}

u32 FirstSet(u32 value, u32 otherwise) { return value != 0 ? value : otherwise; }

}  // namespace

void VIInit_HLE_801b94a4(CpuContext* context) { SeedViStateForInit(context, "VIInit_801b94a4"); }
void __VIInit_HLE_801b9294(CpuContext* context) {
  SeedViStateForInit(context, "__VIInit_801b9294");
}
void VIInit_caseD_0_HLE_801b9934(CpuContext*) {
  std::fputs("[vi] VIInit_caseD_0_801b9934 stubbed\n", stderr);
}
void VIInit_caseD_1_HLE_801b993c(CpuContext*) {
  std::fputs("[vi] VIInit_caseD_1_801b993c stubbed\n", stderr);
}
void VIInit_caseD_2_HLE_801b9944(CpuContext*) {
  std::fputs("[vi] VIInit_caseD_2_801b9944 stubbed\n", stderr);
}

// Fills only `pending`. AtRetrace makes it current once VIFlush has set flushRequested.
void VIConfigure_HLE_801b9f6c(CpuContext* context) {
  const GuestCall call(context);
  const u32 address = call.Argument(0);
  // Answered before the check, so a rejected pointer returns 0 as well.
  call.Return(0);
  if (address == 0 || !Memory::Contains(address, kRenderModeBytes)) {
    std::fprintf(stderr, "[vi] VIConfigure: invalid GXRenderModeObj pointer 0x%x\n", address);
    return;
  }
  const GXRenderModeObj mode = ReadRenderMode(address);
  // The shift binds before the mask, so the format is bits 2 to 4: a viTVmode of 4 gives 1, hence
  // a period of 20,000 microseconds. A zero viWidth falls back to fbWidth.
  Video().pending = {.format = mode.viTVmode >> 2 & 7,
                     .displayWidth = FirstSet(mode.viWidth, mode.fbWidth),
                     .displayHeight = FirstSet(mode.viHeight, mode.xfbHeight),
                     .frameBufferWidth = mode.fbWidth,
                     .frameBufferHeight = FirstSet(mode.xfbHeight, mode.efbHeight)};
  VIConfigure(&mode);
}

// Takes effect without a flush: the address is stored and published at once.
void VISetNextFrameBuffer_HLE_801baab8(CpuContext* context) {
  const GuestCall call(context);
  Video().nextFrameBuffer = call.Argument(0);
  PublishVideoState();
  call.Return(0);
}

void VISetBlack_HLE_801bab2c(CpuContext* context) {
  const GuestCall call(context);
  Video();
  call.Return(0);
}

void VIFlush_HLE_801ba9a4(CpuContext* context) {
  const GuestCall call(context);
  VideoState& video = Video();
  // The game's own code may have stored it without telling anyone.
  for (const Field<u32>& word : kFrameBufferWords) {
    // The first non-zero word wins; an address that the host already holds is never replaced.
    if (video.nextFrameBuffer == 0 && Memory::Contains(word.address, 4)) {
      video.nextFrameBuffer = word;
    }
  }
  video.flushRequested = true;
  call.Return(0);
}
