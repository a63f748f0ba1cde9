/*
 * Brings framebuffer copies to guest memory. schedule puts small ones into g_async.pending if
 * TakeSlot gives them a slot and leaves the rest to the flush queue. For a frame,
 * seal_async_downloads moves pending to sealed, encode_async_downloads records the readbacks,
 * after_submit maps the buffers, and CompleteAsync delivers the bytes; the slot goes from Idle to
 * Encoded to Mapping and back. A copy whose slot is busy waits in late for the next seal. The
 * mutex guards g_async except for sealed.
 */
#include "ochre/copy/efb_ram.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

#include "ochre/copy/readback.h"
#include "ochre/core/render_target.h"
#include "ochre/device/device.h"

namespace ochre::gfx::efb_ram {
namespace {

constexpr u64 kMaxAsyncBytes = 4096;
constexpr u64 kDefaultAsyncSlots = 32;

u64 AsyncSlotLimit() {
  const char* text = std::getenv("OXBARROW_OCHRE_ASYNC_READBACK_SLOTS");
  if (text == nullptr) return kDefaultAsyncSlots;
  char* end = nullptr;
  const long value = std::strtol(text, &end, 10);
  // "8" gives 8; an empty text, "0", "64" or "8x" fall back to 32.
  return *end == '\0' && value >= 1 && value <= 32 ? static_cast<u64>(value) : kDefaultAsyncSlots;
}

// Only an Idle slot may be recorded into or recycled.
enum class SlotState : u8 { Idle, Encoded, Mapping };

// What repeated copies to one destination use again and again.
struct AsyncSlot {
  Readback readback;
  TexturePtr nativeTexture;
  SlotState state = SlotState::Idle;
  u64 lastUse = 0;  // in scheduled copies
};

struct AsyncReadbacks {
  std::mutex mutex;
  std::unordered_map<const void*, AsyncSlot> slots;  // by destination; all but the last under mutex
  AwaitedCopies awaited;
  u64 scheduleClock = 0;
  u64 recycled = 0;
  u64 generation = 0;                // map completions of an older one are ignored
  std::vector<PendingCopy> pending;  // of the frame being recorded
  std::vector<PendingCopy> late;     // their destination still waits for an earlier copy

  std::vector<PendingCopy> sealed;  // of the frame being encoded; whoever encodes or drops it
};

// Never destroyed: completions may come until the process is gone.
AsyncReadbacks& g_async = *new AsyncReadbacks;

void CompleteAsync(const void* destination, u64 generation, wgpu::MapAsyncStatus status,
                   std::string_view message) {
  const bool mapped = status == wgpu::MapAsyncStatus::Success;
  Readback readback;
  std::vector<std::span<u8>> written;
  {
    const std::lock_guard lock(g_async.mutex);
    if (generation != g_async.generation) return;
    // The readback leaves the slot while the state stays Mapping, so the slot is neither reused
    // nor recycled once the mutex is released. at() finds the slot, as only idle ones are erased
    // and shutdown changes the generation.
    readback = std::exchange(g_async.slots.at(destination).readback, {});
    if (mapped) {
      const std::vector<u8> bytes = EncodeReadback(readback, "async EFB RAM");
      if (!bytes.empty()) written = g_async.awaited.Deliver(readback.awaited, bytes);
    }
  }
  // The slot is still mapping: nobody touches it, and the host's hook runs without our lock.
  if (mapped) {
    readback.buffer.Unmap();
    for (const std::span<u8> range : written) NotifyGuestWrite(range);
  } else if (status == wgpu::MapAsyncStatus::Error) {
    Log.report(OCHRE_LOG_WARNING, "Async EFB RAM readback mapping failed Error: {}", message);
  }
  const std::lock_guard lock(g_async.mutex);
  // shutdown may have emptied the slots while the mutex was free.
  if (generation != g_async.generation) return;
  AsyncSlot& slot = g_async.slots.at(destination);
  // Only the buffer is kept for the next copy. The rest of the readback, with its hold on the
  // awaited bytes, ends with this function.
  slot.readback.buffer = std::move(readback.buffer);
  slot.state = SlotState::Idle;
}

// Gives the destination a slot, taking the one unused for longest when all are taken. Under the
// mutex. False: every slot is busy.
bool TakeSlot(const PendingCopy& copy) {
  static const u64 limit = AsyncSlotLimit();
  auto& slots = g_async.slots;
  const u64 clock = ++g_async.scheduleClock;
  // A known slot will do even while it is busy; its copy then waits in late.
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
    // The first 16 are logged, then every 256th.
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
  const std::span<u8> memory(static_cast<u8*>(destination), encoded_size(format, width, height));
  bool fresh = false;
  {
    const std::lock_guard lock(g_async.mutex);
    // Copies for the flush queue take a number as well, so that Note can tell older from newer.
    copy.order = g_async.awaited.Next();
    // Asked before TakeSlot, which adds the entry.
    const bool known = g_async.slots.contains(destination);
    // TakeSlot stands last, as it claims a slot and may recycle another.
    if (memory.size() <= kMaxAsyncBytes && !is_offscreen() && TakeSlot(copy)) {
      copy.awaited = g_async.awaited.Expect(memory, copy.order);
      // Until the first one arrives the game must not take what lay there for the copy.
      fresh = !known;
      if (fresh) g_async.awaited.Fill(copy.awaited, 0xFF);
      Queue(g_async.pending, std::move(copy));
    }
  }
  if (fresh) NotifyGuestWrite(memory);
  // The texture went along if the small path accepted the copy; a copy that still has it goes to
  // the flush queue.
  if (copy.texture != nullptr) QueueForFlush(std::move(copy));
}

bool HasPendingSmall(const void* destination) {
  const std::lock_guard lock(g_async.mutex);
  return std::ranges::any_of(g_async.pending, [&](const PendingCopy& copy) {
    return destination == nullptr || copy.destination == destination;
  });
}

std::vector<PendingCopy> TakePendingSmall(const void* destination) {
  const std::lock_guard lock(g_async.mutex);
  std::vector<PendingCopy> taken;
  std::erase_if(g_async.pending, [&](PendingCopy& copy) {
    if (destination != nullptr && copy.destination != destination) return false;
    taken.push_back(std::move(copy));
    return true;
  });
  return taken;
}

// Unlike Deliver, it writes without asking whether the game has written there since. The order
// still keeps older awaited copies from overwriting the bytes later.
void WriteGuestMemory(const Readback& readback, std::span<const u8> bytes) {
  const std::lock_guard lock(g_async.mutex);
  g_async.awaited.Write({static_cast<u8*>(readback.destination), bytes.size()}, bytes,
                        readback.order);
}

void seal_async_downloads() {
  const std::lock_guard lock(g_async.mutex);
  for (PendingCopy& copy : std::exchange(g_async.late, {})) {
    const auto newer =
        std::ranges::find(g_async.pending, copy.destination, &PendingCopy::destination);
    // A newer copy to the same place makes the late one needless, so it is dropped.
    if (newer == g_async.pending.end()) g_async.pending.push_back(std::move(copy));
  }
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
  // Taken only after ProcessEvents, which can run CompleteAsync, and that locks the same mutex.
  const std::lock_guard lock(g_async.mutex);
  for (PendingCopy& copy : g_async.sealed) {
    const auto slot = g_async.slots.find(copy.destination);
    // The slot may have been recycled since the seal; its copy is then dropped.
    if (slot == g_async.slots.end()) continue;
    if (slot->second.state != SlotState::Idle) {
      Queue(g_async.late, std::move(copy));
      continue;
    }
    // If recording fails, the slot stays Idle and the copy is dropped.
    if (RecordReadback(encoder, copy, "GX EFB RAM async readback", slot->second.readback)) {
      slot->second.state = SlotState::Encoded;
    }
  }
  g_async.sealed.clear();
}

// Mapping has to follow the submit, as commands that write a buffer may not be submitted while its
// map is pending.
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

// Copies that are sealed, late or being mapped are not touched.
void cancel() {
  CancelFlush();
  const std::lock_guard lock(g_async.mutex);
  g_async.pending.clear();
}

// Takes no mutex, so it belongs to the thread that encodes or drops the frame.
void abort_async() { g_async.sealed.clear(); }

void shutdown() {
  cancel();
  abort_async();
  std::unordered_map<const void*, AsyncSlot> slots;  // released after unlocking
  // Locals end in reverse order, so the lock goes before the slots do.
  const std::lock_guard lock(g_async.mutex);
  // Completions that still come return early in CompleteAsync, before they look for a slot that is
  // gone.
  ++g_async.generation;
  slots.swap(g_async.slots);
  g_async.late.clear();
}

}  // namespace ochre::gfx::efb_ram
