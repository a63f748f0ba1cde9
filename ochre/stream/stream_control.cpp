/*
 * Decides when written commands are decoded and on which thread. In asynchronous mode commit hands
 * the producer's buffer to a queue once that is worthwhile, and sync hands over the rest and
 * waits; otherwise drain decodes on the calling thread. Both ways end in process_all, which runs
 * host callbacks between pieces of the stream and splits the staging batch when a draw lacks room.
 * On the decoder thread commit, hand_off and sync do nothing, since it would wait for itself.
 */
#include "ochre/stream/stream_control.h"

#include <atomic>

#include "ochre/core/log.h"
#include "ochre/pass/batch.h"
#include "ochre/staging/staging.h"
#include "ochre/stream/decoder.h"
#include "ochre/stream/stream_queue.h"
#include "ochre/stream/stream_writer.h"
#include "platform/thread.h"

namespace ochre::gx::fifo {
namespace {

constexpr Module Log{"ochre::gx::fifo"};

constexpr u32 kChunkCapacity = 64 * 1024;
constexpr u32 kHandOffSize = 32 * 1024;
constexpr u32 kEagerSize = 2 * 1024;  // enough for a decoder that has nothing to do

bool s_asyncEnabled = false;
StreamQueue* s_queue = nullptr;  // made with the first hand-off, never destroyed
std::atomic<u32> s_decoderThreadId{0};
thread_local bool t_onDecoder = false;

void StartDecoder() {
  if (s_queue != nullptr) return;
  s_queue = new StreamQueue;
  s_queue->Start({
      .initializeThread =
          [] {
            // Must be set on the new thread itself, as each thread has its own copy.
            t_onDecoder = true;
            platform::NameCurrentThread("Ochre GX decoder");
            platform::SetCurrentThreadPriority(platform::ThreadPriority::AboveNormal);
            s_decoderThreadId = platform::CurrentThreadId();
          },
      .process = [](const u8* data, u32 size) { process_all(data, size, true); },
  });
  Log.report(OCHRE_LOG_INFO,
             "Asynchronous GX decoder started (chunk {} KiB, soft {} KiB, eager {} KiB)",
             kChunkCapacity / 1024, kHandOffSize / 1024, kEagerSize / 1024);
}

// The producer's bytes while they are decoded. Decoding may wait, and whatever runs meanwhile may
// write commands and drain them: that must not touch the bytes being read.
class DetachedBytes {
 public:
  DetachedBytes() : bytes_(std::move(Producer())) { Producer() = std::move(s_spare.value); }
  // After a failure the bytes go back, before those written since. Otherwise the larger buffer
  // stays in use.
  ~DetachedBytes() {
    if (done_) {
      bytes_.size = 0;
    } else {
      bytes_.Append(Producer().data, Producer().size);
    }
    if (!done_ || Producer().size == 0) std::swap(Producer(), bytes_);
    // After a failure the buffer swapped out holds the newer commands, which Append has already
    // copied. Without the reset they would turn up again once it serves as the spare.
    bytes_.size = 0;
    if (bytes_.capacity > s_spare.value.capacity) std::swap(s_spare.value, bytes_);
  }
  DetachedBytes(const DetachedBytes&) = delete;
  DetachedBytes& operator=(const DetachedBytes&) = delete;

  void Decode() {
    process_all(bytes_.data, bytes_.size, true);
    // Not reached if decoding throws; the destructor tells failure from success by this.
    done_ = true;
  }

 private:
  static StreamBuffer& Producer() { return detail::g_producer.value; }

  static inline NeverDestroyed<StreamBuffer> s_spare;
  StreamBuffer bytes_;
  bool done_ = false;
};

}  // namespace

void process_all(const u8* data, u32 size, bool bigEndian) {
  u32 position = 0;
  bool justSplit = false;
  while (position < size) {
    const u32 consumed = process(data + position, size - position, bigEndian);
    position += consumed;
    if (dispatch_pending_host_callback()) {
      justSplit = false;
      continue;
    }
    if (position >= size) return;
    // The draw here does not fit the open batch.
    if (consumed == 0 && justSplit) {
      // A split has just made room and still nothing was consumed, so further splits would repeat
      // without end. If anything was consumed since the last split, another one is allowed.
      throw gfx::StagingCapacityError("FIFO draw does not fit after capacity submission");
    }
    gfx::split_staging_batch();
    justSplit = true;
  }
}

void drain() {
  if (s_asyncEnabled) {
    sync();
    return;
  }
  if (get_buffer_size() == 0) return;
  DetachedBytes bytes;
  bytes.Decode();
}

void commit() {
  if (!s_asyncEnabled || t_onDecoder) return;
  const u32 size = get_buffer_size();
  // 32 KiB go over in any case, 2 KiB only to an idle decoder: 5 KiB wait while it is busy. Before
  // the first hand-off there is no queue, so the eager size does not count yet.
  if (size >= kHandOffSize || (size >= kEagerSize && s_queue != nullptr && s_queue->Idle()))
    hand_off();
}

void hand_off() {
  // Between GXBegin and GXEnd the buffer ends in an unfinished draw, so it stays with the
  // producer.
  if (!s_asyncEnabled || t_onDecoder || in_display_list() || in_begin()) return;
  StartDecoder();
  s_queue->RethrowFailure();
  if (get_buffer_size() == 0) return;
  s_queue->Push(std::move(detail::g_producer.value));
  // The push moved the buffer away, and the producer needs another before its next write.
  detail::g_producer.value = s_queue->TakeFree(kChunkCapacity);
}

void sync() {
  if (!s_asyncEnabled || t_onDecoder) return;
  if (in_begin()) {
    static u32 reports = 0;
    if (reports < 8) {
      ++reports;
      Log.report(OCHRE_LOG_WARNING,
                 "sync() inside GXBegin..GXEnd: {} bytes stay queued until GXEnd",
                 get_buffer_size());
    }
  }
  // Inside GXBegin this returns without pushing, and the wait below covers only what was queued
  // before.
  hand_off();
  if (s_queue != nullptr) s_queue->Sync();
}

void set_async_enabled(bool enabled) { s_asyncEnabled = enabled; }
bool async_enabled() { return s_asyncEnabled; }
bool async_idle() { return !s_asyncEnabled || s_queue == nullptr || s_queue->Idle(); }

void shutdown_async() {
  if (s_queue != nullptr) s_queue->Stop();
}

bool on_decoder_thread() { return t_onDecoder; }
u32 decoder_native_thread_id() { return s_decoderThreadId; }

}  // namespace ochre::gx::fifo
