// A texture copy on its way from the GPU into guest memory. For this room's own files.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include <span>
#include <vector>

#include "ochre/copy/awaited_bytes.h"
#include "ochre/copy/guest_encoding.h"
#include "ochre/core/geometry.h"
#include "ochre/core/log.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gfx::efb_ram {

inline constexpr Module Log{"ochre::gfx::efb_ram"};

struct PendingCopy {
  void* destination;
  u32 width;  // in game pixels
  u32 height;
  GXTexFmt format;
  TexturePtr texture;  // at render resolution
  // Where the copy is scaled to its own size first; null: it has that size already.
  TexturePtr nativeTexture;
  Range uniform;  // of that pass
  u64 uniformEpoch = 0;
  u64 order = 0;              // among all copies
  Awaited awaited = nullptr;  // of small copies only

  bool NeedsScaling() const { return texture->width != width || texture->height != height; }
  const TextureRef& readTexture() const {
    return nativeTexture != nullptr ? *nativeTexture : *texture;
  }
};

// A texture on its way into guest memory.
struct Readback {
  wgpu::Buffer buffer;
  u32 pitch = 0;
  void* destination = nullptr;
  GXTexFmt format{};
  u32 width = 0, height = 0;
  u32 sourceWidth = 0, sourceHeight = 0;
  HostPixelOrder pixelOrder{};
  u64 order = 0;
  Awaited awaited = nullptr;
};

// A newer copy to the same destination takes the place of the one that waits.
void Queue(std::vector<PendingCopy>& queue, PendingCopy copy);

// Makes sure that a scaled copy has a target and a uniform of the current batch. `kept`: the slot's
// target.
void EnsureNativeTexture(PendingCopy& copy, TexturePtr* kept);

// Records the copy into the read-back's buffer, which is replaced when it does not fit. False:
// there is none.
bool RecordReadback(const wgpu::CommandEncoder& encoder, const PendingCopy& copy, const char* label,
                    Readback& out);

// From the mapped buffer to the bytes that the console would have written. Empty, with a line in
// the log, when that is impossible.
std::vector<u8> EncodeReadback(const Readback& readback, const char* what);

// ---- Copies that wait for an explicit flush (efb_flush.cpp) ----
void QueueForFlush(PendingCopy copy);
void CancelFlush();

// ---- Small copies of the open frame (efb_ram.cpp) ----
bool HasPendingSmall(const void* destination);  // null: any
std::vector<PendingCopy> TakePendingSmall(const void* destination);
// Writes a copy that nobody awaited, which the awaited ones must know.
void WriteGuestMemory(const Readback& readback, std::span<const u8> bytes);

// Tells the host what was written. No lock may be held.
void NotifyGuestWrite(std::span<u8> written);

}  // namespace ochre::gfx::efb_ram
