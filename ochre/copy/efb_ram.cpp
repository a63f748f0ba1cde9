#include "ochre/copy/efb_ram.h"

#include <xxhash.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

#include "ochre/copy/guest_encoding.h"
#include "ochre/core/config.h"
#include "ochre/core/log.h"
#include "ochre/core/render_target.h"
#include "ochre/device/device.h"
#include "ochre/pass/batch.h"
#include "ochre/pass/recording.h"
#include "ochre/sampling/copy_conversion.h"
#include "ochre/staging/staging.h"
#include "ochre/texture/texture_factory.h"

namespace ochre::gfx::efb_ram {
namespace {

constexpr Module Log{"ochre::gfx::efb_ram"};

constexpr u64 kMaxAsyncBytes = 4096;
constexpr u64 kDefaultAsyncSlots = 32;
constexpr u64 kWaitNanos = 5'000'000'000;

u64 AsyncSlotLimit() {
  const char* text = std::getenv("OXBARROW_OCHRE_ASYNC_READBACK_SLOTS");
  if (text == nullptr) return kDefaultAsyncSlots;
  char* end = nullptr;
  const long value = std::strtol(text, &end, 10);
  return *end == '\0' && value >= 1 && value <= 32 ? static_cast<u64>(value) : kDefaultAsyncSlots;
}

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
  HostPixelOrder order{};
};

enum class SlotState : u8 { Idle, Encoded, Mapping };

const char* NameOf(wgpu::WaitStatus status) {
  switch (status) {
    case wgpu::WaitStatus::Success: return "Success";
    case wgpu::WaitStatus::TimedOut: return "TimedOut";
    case wgpu::WaitStatus::Error: return "Error";
  }
  return "";
}

const char* NameOf(wgpu::MapAsyncStatus status) {
  switch (status) {
    case wgpu::MapAsyncStatus::Success: return "Success";
    case wgpu::MapAsyncStatus::CallbackCancelled: return "CallbackCancelled";
    case wgpu::MapAsyncStatus::Error: return "Error";
    case wgpu::MapAsyncStatus::Aborted: return "Aborted";
  }
  return "";
}

// Guest memory that waits for a copy. When the game has written there since, it wants its own
// bytes.
class AwaitedBytes {
 public:
  AwaitedBytes() = default;
  AwaitedBytes(const void* data, u64 size) : data_(data), size_(size), digest_(Digest()) {}
  bool ChangedByGame() const { return Digest() != digest_; }
  void Renew() { digest_ = Digest(); }

 private:
  u64 Digest() const { return XXH3_64bits(data_, size_); }

  const void* data_ = nullptr;
  u64 size_ = 0;
  u64 digest_ = 0;
};

// What repeated copies to one destination use again and again.
struct AsyncSlot {
  Readback readback;
  AwaitedBytes awaited;  // as the latest copy or write-back left it
  TexturePtr nativeTexture;
  SlotState state = SlotState::Idle;
  u64 lastUse = 0;  // in scheduled copies
};

struct AsyncReadbacks {
  std::mutex mutex;
  std::unordered_map<const void*, AsyncSlot> slots;  // by destination; these four under mutex
  u64 scheduleClock = 0;
  u64 recycled = 0;
  u64 generation = 0;  // map completions of an older one are ignored

  // The frame's life keeps recording, sealing and encoding apart.
  std::vector<PendingCopy> pending;  // of the frame being recorded
  std::vector<PendingCopy> sealed;   // of the frame being encoded
};

struct Flush {
  std::vector<PendingCopy> pending;
  std::vector<Readback> downloads;  // encoded, not completed
};

// Never destroyed: completions may come until the process is gone.
AsyncReadbacks& g_async = *new AsyncReadbacks;
Flush& g_flush = *new Flush;

bool Concerns(const void* destination, const void* copy) {
  return destination == nullptr || destination == copy;
}

void Queue(std::vector<PendingCopy>& queue, PendingCopy copy) {
  const auto same = std::ranges::find(queue, copy.destination, &PendingCopy::destination);
  if (same != queue.end())
    *same = std::move(copy);
  else
    queue.push_back(std::move(copy));
}

void NotifyGuestWrite(void* destination, u64 size) {
  if (g_guestWriteNotifyHook != nullptr) g_guestWriteNotifyHook(destination, size);
}

// Makes sure that a scaled copy has a target and a uniform of the current batch. `kept`: the slot's
// target.
void EnsureNativeTexture(PendingCopy& copy, TexturePtr* kept) {
  if (!copy.NeedsScaling()) return;
  if (copy.nativeTexture == nullptr) {
    if (kept != nullptr && *kept != nullptr && (*kept)->width == copy.width &&
        (*kept)->height == copy.height) {
      copy.nativeTexture = *kept;
    } else {
      copy.nativeTexture =
          new_conv_texture(copy.width, copy.height, GX_TF_RGBA8, "GX EFB RAM native readback");
      if (kept != nullptr) *kept = copy.nativeTexture;
    }
  } else if (copy.uniformEpoch == staging_epoch()) {
    return;
  }
  const tex_copy_conv::UVTransform unchanged;
  copy.uniform = push_uniform(reinterpret_cast<const u8*>(&unchanged), sizeof(unchanged));
  copy.uniformEpoch = staging_epoch();
}

// Records the copy into the read-back's buffer, which is replaced when it does not fit. False:
// there is none.
bool RecordReadback(const wgpu::CommandEncoder& encoder, const PendingCopy& copy, const char* label,
                    Readback& out) {
  if (copy.nativeTexture != nullptr) {
    // Half a depth value from here and half from there would be a depth nowhere near either.
    const bool linear = copy.format != GX_TF_Z16 && copy.format != GX_TF_Z24X8;
    tex_copy_conv::blit(encoder, {.format = GX_TF_RGBA8,
                                  .source = copy.texture->view,
                                  .uniform = copy.uniform,
                                  .target = copy.nativeTexture,
                                  .linear = linear});
  }
  const TextureRef& texture = copy.readTexture();
  out.pitch = (texture.width * 4 + 255) / 256 * 256;  // buffer copies want rows of 256 bytes
  const u64 size = u64{texture.height} * out.pitch;
  if (out.buffer == nullptr || out.buffer.GetSize() != size) {
    const wgpu::BufferDescriptor descriptor{
        .label = label,
        .usage = wgpu::BufferUsage::MapRead | wgpu::BufferUsage::CopyDst,
        .size = size};
    out.buffer = webgpu::g_device.CreateBuffer(&descriptor);
    if (out.buffer == nullptr) return false;
  }
  const wgpu::TexelCopyTextureInfo source{.texture = texture.texture};
  const wgpu::TexelCopyBufferInfo target{
      .layout = {.bytesPerRow = out.pitch, .rowsPerImage = texture.height}, .buffer = out.buffer};
  const wgpu::Extent3D extent{texture.width, texture.height, 1};
  encoder.CopyTextureToBuffer(&source, &target, &extent);
  out.destination = copy.destination;
  out.format = copy.format;
  out.width = copy.width;
  out.height = copy.height;
  out.sourceWidth = texture.width;
  out.sourceHeight = texture.height;
  out.order = texture.format == wgpu::TextureFormat::BGRA8Unorm ? HostPixelOrder::BGRA
                                                                : HostPixelOrder::RGBA;
  return true;
}

u64 GuestSize(const Readback& readback) {
  return encoded_size(readback.format, readback.width, readback.height);
}

// The buffer is mapped. The caller notifies the host of the write.
bool WriteGuestMemory(const Readback& readback, const char* what) {
  const auto* texels =
      static_cast<const u8*>(readback.buffer.GetConstMappedRange(0, readback.buffer.GetSize()));
  const bool encoded =
      encode(static_cast<u8*>(readback.destination), GuestSize(readback), readback.format,
             readback.width, readback.height, texels, readback.sourceWidth, readback.sourceHeight,
             readback.pitch, readback.order);
  if (!encoded) {
    Log.report(OCHRE_LOG_ERROR, "Failed to encode {} copy format=0x{:x} size={}x{}", what,
               static_cast<u32>(readback.format), readback.width, readback.height);
  }
  return encoded;
}

void CompleteAsync(const void* destination, u64 generation, wgpu::MapAsyncStatus status,
                   std::string_view message) {
  const bool mapped = status == wgpu::MapAsyncStatus::Success;
  Readback readback;
  bool written = false;
  {
    const std::lock_guard lock(g_async.mutex);
    if (generation != g_async.generation) return;
    AsyncSlot& slot = g_async.slots.at(destination);
    readback = slot.readback;
    if (mapped && !slot.awaited.ChangedByGame()) {
      written = WriteGuestMemory(readback, "async EFB RAM");
      slot.awaited.Renew();
    }
  }
  // The slot is still mapping: nobody touches its buffer, and the host's hook runs without our
  // lock.
  if (mapped) {
    readback.buffer.Unmap();
    if (written) NotifyGuestWrite(readback.destination, GuestSize(readback));
  } else if (status == wgpu::MapAsyncStatus::Error) {
    Log.report(OCHRE_LOG_WARNING, "Async EFB RAM readback mapping failed Error: {}", message);
  }
  const std::lock_guard lock(g_async.mutex);
  if (generation == g_async.generation) g_async.slots.at(destination).state = SlotState::Idle;
}

// Gives the destination a slot, taking the one unused for longest when all are taken. Under the
// mutex. False: every slot is busy.
bool TakeSlot(const PendingCopy& copy, u64 size) {
  static const u64 limit = AsyncSlotLimit();
  auto& slots = g_async.slots;
  const u64 clock = ++g_async.scheduleClock;
  if (const auto known = slots.find(copy.destination); known != slots.end()) {
    known->second.lastUse = clock;
    return true;
  }
  if (slots.size() >= limit) {
    auto oldest = slots.end();
    for (auto slot = slots.begin(); slot != slots.end(); ++slot) {
      if (slot->second.state != SlotState::Idle) continue;
      if (oldest == slots.end() || slot->second.lastUse < oldest->second.lastUse) oldest = slot;
    }
    if (oldest == slots.end()) return false;
    const u64 recycled = ++g_async.recycled;
    if (recycled <= 16 || recycled % 256 == 0) {
      Log.report(OCHRE_LOG_INFO,
                 "[efb-ram-async] slots full ({}): recycled the idle slot for {} (unused for {} "
                 "requests) for {}; {} "
                 "recycled so far",
                 limit, oldest->first, clock - oldest->second.lastUse, fmt::ptr(copy.destination),
                 recycled);
    }
    slots.erase(oldest);
  }
  slots[copy.destination].lastUse = clock;
  // Until the first read-back arrives the game must not take what lay there for the copy.
  std::memset(copy.destination, 0xFF, size);
  return true;
}

}  // namespace

void schedule(void* destination, u32 width, u32 height, GXTexFmt format, TexturePtr texture) {
  if (destination == nullptr || width == 0 || height == 0 || texture == nullptr) return;
  if (!supports_format(format)) {
    Log.fatal("Unsupported CPU-visible EFB copy format 0x{:x}", static_cast<u32>(format));
  }
  PendingCopy copy{.destination = destination,
                   .width = width,
                   .height = height,
                   .format = format,
                   .texture = std::move(texture)};
  const u64 size = encoded_size(format, width, height);
  bool async = size <= kMaxAsyncBytes && !is_offscreen();
  bool fresh = false;
  if (async) {
    const std::lock_guard lock(g_async.mutex);
    fresh = !g_async.slots.contains(destination);
    async = TakeSlot(copy, size);
    if (async) g_async.slots.at(destination).awaited = {destination, size};
  }
  if (async && fresh) NotifyGuestWrite(destination, size);
  Queue(async ? g_async.pending : g_flush.pending, std::move(copy));
}

void seal_async_downloads() {
  const std::lock_guard lock(g_async.mutex);
  for (PendingCopy& copy : g_async.pending) {
    const auto slot = g_async.slots.find(copy.destination);
    EnsureNativeTexture(copy, slot != g_async.slots.end() ? &slot->second.nativeTexture : nullptr);
  }
  g_async.sealed = std::exchange(g_async.pending, {});
}

void encode_async_downloads(const wgpu::CommandEncoder& encoder) {
  if (g_async.sealed.empty()) return;
  // Finished maps give their slots back.
  webgpu::g_instance.ProcessEvents();
  const std::lock_guard lock(g_async.mutex);
  for (const PendingCopy& copy : g_async.sealed) {
    const auto slot = g_async.slots.find(copy.destination);
    if (slot == g_async.slots.end() || slot->second.state != SlotState::Idle) continue;
    if (RecordReadback(encoder, copy, "GX EFB RAM async readback", slot->second.readback)) {
      slot->second.state = SlotState::Encoded;
    }
  }
  g_async.sealed.clear();
}

void after_submit() {
  std::vector<std::pair<const void*, wgpu::Buffer>> maps;
  u64 generation;
  {
    const std::lock_guard lock(g_async.mutex);
    generation = g_async.generation;
    for (auto& [destination, slot] : g_async.slots) {
      if (slot.state != SlotState::Encoded) continue;
      slot.state = SlotState::Mapping;
      maps.emplace_back(destination, slot.readback.buffer);
    }
  }
  // Completions run when events are processed, never from inside a device call that holds its lock.
  for (const auto& [destination, buffer] : maps) {
    buffer.MapAsync(
        wgpu::MapMode::Read, 0, buffer.GetSize(), wgpu::CallbackMode::AllowProcessEvents,
        [destination, generation](wgpu::MapAsyncStatus status, wgpu::StringView message) {
          CompleteAsync(destination, generation, status, message);
        });
  }
}

void cancel() {
  g_flush.pending.clear();
  g_flush.downloads.clear();
  g_async.pending.clear();
}

void abort_async() { g_async.sealed.clear(); }

void shutdown() {
  cancel();
  abort_async();
  std::unordered_map<const void*, AsyncSlot> slots;  // released after unlocking
  const std::lock_guard lock(g_async.mutex);
  ++g_async.generation;
  slots.swap(g_async.slots);
}

bool has_pending(const void* destination) {
  const auto concerns = [&](const auto& copy) { return Concerns(destination, copy.destination); };
  return std::ranges::any_of(g_flush.pending, concerns) ||
         std::ranges::any_of(g_flush.downloads, concerns);
}

bool prepare_downloads(const void* destination) {
  u64 uniforms = 0;
  bool any = false;
  for (const PendingCopy& copy : g_flush.pending) {
    if (!Concerns(destination, copy.destination)) continue;
    any = true;
    if (copy.NeedsScaling()) ++uniforms;
  }
  ensure_staging_space(
      {.uniform = uniforms * staging_uniform_bytes(sizeof(tex_copy_conv::UVTransform))});
  for (PendingCopy& copy : g_flush.pending) {
    if (Concerns(destination, copy.destination)) EnsureNativeTexture(copy, nullptr);
  }
  return any;
}

void encode_downloads(const wgpu::CommandEncoder& encoder, const void* destination) {
  if (!g_flush.downloads.empty()) {
    Log.fatal("Attempted to encode new EFB RAM downloads before completing the previous batch");
  }
  std::erase_if(g_flush.pending, [&](const PendingCopy& copy) {
    if (!Concerns(destination, copy.destination)) return false;
    Readback readback;
    if (RecordReadback(encoder, copy, "GX EFB RAM copy readback", readback)) {
      g_flush.downloads.push_back(std::move(readback));
    }
    return true;
  });
}

bool complete_downloads() {
  bool succeeded = true;
  for (const Readback& readback : g_flush.downloads) {
    // Shared: after a time-out the callback still comes.
    struct MapResult {
      std::mutex mutex;
      wgpu::MapAsyncStatus status = wgpu::MapAsyncStatus::CallbackCancelled;
      std::string message;
    };
    const auto result = std::make_shared<MapResult>();
    const wgpu::Future future = readback.buffer.MapAsync(
        wgpu::MapMode::Read, 0, readback.buffer.GetSize(), wgpu::CallbackMode::WaitAnyOnly,
        [result](wgpu::MapAsyncStatus status, wgpu::StringView message) {
          const std::lock_guard lock(result->mutex);
          result->status = status;
          result->message = std::string_view(message).substr(0, 512);
        });
    const wgpu::WaitStatus wait = webgpu::g_instance.WaitAny(future, kWaitNanos);
    const std::lock_guard lock(result->mutex);
    if (wait == wgpu::WaitStatus::Success && result->status == wgpu::MapAsyncStatus::Success) {
      const bool written = WriteGuestMemory(readback, "EFB RAM");
      readback.buffer.Unmap();
      if (written) NotifyGuestWrite(readback.destination, GuestSize(readback));
      succeeded &= written;
      continue;
    }
    Log.report(OCHRE_LOG_ERROR, "EFB RAM readback failed wait={} map={} message={}", NameOf(wait),
               NameOf(result->status), result->message);
    succeeded = false;
  }
  g_flush.downloads.clear();
  return succeeded;
}

}  // namespace ochre::gfx::efb_ram
