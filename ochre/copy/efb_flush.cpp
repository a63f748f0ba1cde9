// Copies that the host wants in guest memory at once.
#include <algorithm>
#include <memory>
#include <mutex>
#include <string>

#include "ochre/copy/efb_ram.h"
#include "ochre/copy/readback.h"
#include "ochre/core/gpu_mutex.h"
#include "ochre/device/device.h"
#include "ochre/pass/batch.h"
#include "ochre/pass/frame_worker.h"
#include "ochre/sampling/copy_conversion.h"
#include "ochre/staging/staging.h"
#include "ochre/stream/stream_control.h"

namespace ochre::gfx::efb_ram {
namespace {

// Five seconds for each download, as they are waited for one after another.
constexpr u64 kWaitNanos = 5'000'000'000;

// The thread that records.
struct Flush {
  std::vector<PendingCopy> pending;
  std::vector<Readback> downloads;  // encoded, not completed
};
Flush& g_flush = *new Flush;  // never destroyed: it holds GPU objects

// A null destination stands for all copies, here and in the functions below that take one.
bool Concerns(const void* destination, const void* copy) {
  return destination == nullptr || destination == copy;
}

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

}  // namespace

void QueueForFlush(PendingCopy copy) { Queue(g_flush.pending, std::move(copy)); }

void CancelFlush() {
  g_flush.pending.clear();
  g_flush.downloads.clear();
}

bool has_pending(const void* destination) {
  const auto concerns = [&](const auto& copy) { return Concerns(destination, copy.destination); };
  // A copy may wait in three places: queued here, recorded but not read, or still among the small
  // ones.
  return std::ranges::any_of(g_flush.pending, concerns) ||
         std::ranges::any_of(g_flush.downloads, concerns) || HasPendingSmall(destination);
}

bool prepare_downloads(const void* destination) {
  // Whoever asks for them now does not want to wait for the small ones either.
  for (PendingCopy& copy : TakePendingSmall(destination)) Queue(g_flush.pending, std::move(copy));
  u64 uniforms = 0;
  bool any = false;
  for (const PendingCopy& copy : g_flush.pending) {
    if (!Concerns(destination, copy.destination)) continue;
    any = true;
    // Each scaled copy needs one uniform block; the room for all of them is asked for before the
    // conversions below begin.
    if (copy.NeedsScaling()) ++uniforms;
  }
  ensure_staging_space(
      {.uniform = uniforms * staging_uniform_bytes(sizeof(tex_copy_conv::UVTransform))});
  const RendererLock lock(renderer_gpu_mutex());
  for (PendingCopy& copy : g_flush.pending) {
    if (Concerns(destination, copy.destination)) EnsureNativeTexture(copy, nullptr);
  }
  return any;
}

void encode_downloads(const wgpu::CommandEncoder& encoder, const void* destination) {
  // complete_downloads must have emptied the list, as it reads and clears all of it at once.
  if (!g_flush.downloads.empty()) {
    Log.fatal("Attempted to encode new EFB RAM downloads before completing the previous batch");
  }
  std::erase_if(g_flush.pending, [&](const PendingCopy& copy) {
    if (!Concerns(destination, copy.destination)) return false;
    Readback readback;
    // A copy that cannot be recorded leaves the queue too and is not tried again.
    if (RecordReadback(encoder, copy, "GX EFB RAM copy readback", readback)) {
      g_flush.downloads.push_back(std::move(readback));
    }
    return true;
  });
}

// Call it after the recorded commands are submitted, as a buffer with a map pending may not be
// used in a submit. A failed download does not stop the others; it makes the result false.
bool complete_downloads() {
  bool succeeded = true;
  for (const Readback& readback : g_flush.downloads) {
    // Shared: after a time-out the callback still comes.
    struct MapResult {
      std::mutex mutex;
      // Reported if the wait ends before the callback came.
      wgpu::MapAsyncStatus status = wgpu::MapAsyncStatus::CallbackCancelled;
      std::string message;
    };
    const auto result = std::make_shared<MapResult>();
    const wgpu::Future future = readback.buffer.MapAsync(
        wgpu::MapMode::Read, 0, readback.buffer.GetSize(), wgpu::CallbackMode::WaitAnyOnly,
        [result](wgpu::MapAsyncStatus status, wgpu::StringView message) {
          const std::lock_guard lock(result->mutex);
          result->status = status;
          // The view is valid only during the callback, so the text is copied, at most 512
          // characters.
          result->message = std::string_view(message).substr(0, 512);
        });
    const wgpu::WaitStatus wait = webgpu::g_instance.WaitAny(future, kWaitNanos);
    // After WaitAny: the callback runs inside it and takes the same mutex.
    const std::lock_guard lock(result->mutex);
    if (wait == wgpu::WaitStatus::Success && result->status == wgpu::MapAsyncStatus::Success) {
      // The mapped bytes are gone after Unmap, so they are encoded into memory of our own first.
      const std::vector<u8> bytes = EncodeReadback(readback, "EFB RAM");
      readback.buffer.Unmap();
      succeeded &= !bytes.empty();
      if (bytes.empty()) continue;
      WriteGuestMemory(readback, bytes);
      // WriteGuestMemory has released its mutex by now, so the host's hook runs without it.
      NotifyGuestWrite({static_cast<u8*>(readback.destination), bytes.size()});
      continue;
    }
    Log.report(OCHRE_LOG_ERROR, "EFB RAM readback failed wait={} map={} message={}", NameOf(wait),
               NameOf(result->status), result->message);
    succeeded = false;
  }
  g_flush.downloads.clear();
  return succeeded;
}

// Decoding the rest of the stream can still schedule copies, so the queue is looked at only
// afterwards. The downloads are recorded while the open batch is submitted and can be mapped only
// after that.
bool flush(const void* destination) {
  wait_worker_idle(false);
  gx::fifo::drain();
  if (!has_pending(destination)) return true;
  prepare_downloads(destination);
  submit_open_batch([destination](const wgpu::CommandEncoder& encoder) {
    encode_downloads(encoder, destination);
  });
  return complete_downloads();
}

}  // namespace ochre::gfx::efb_ram
