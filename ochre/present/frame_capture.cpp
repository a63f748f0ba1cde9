/*
 * Copies a rendered frame, or the beginnings of the staging buffers, into a mappable buffer and
 * writes it to disk. Requests come from request_frame_capture, a marker file or the environment
 * and share the single slot g_captureRequest. encode_frame_capture takes the request when its
 * frame comes and records the copy; complete_frame_capture maps the buffer and writes the file.
 * The commands must be submitted between the two, because WebGPU rejects a submit that uses a
 * mapped buffer.
 */
#include "ochre/present/frame_capture.h"

#include <charconv>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <mutex>

#include "ochre/core/bitmap_file.h"
#include "ochre/core/log.h"
#include "ochre/staging/staging.h"
#include "platform/precise_sleep.h"

namespace ochre::present {
namespace {

constexpr Module Log{"ochre"};
// Marks the slot as empty, so a request for this very frame number counts as none.
constexpr u32 kNoFrame = ~0u;
constexpr u64 kSecond = 1'000'000'000;

struct CaptureRequest {
  std::mutex mutex;
  std::string path;
  u32 frame = kNoFrame;  // both under mutex
};
CaptureRequest g_captureRequest;

// There is one slot: a newer request replaces one that is still waiting.
void Request(std::string path, u32 frame) {
  const std::lock_guard lock(g_captureRequest.mutex);
  g_captureRequest.path = std::move(path);
  g_captureRequest.frame = frame;
}

// Whoever creates the marker file gets a picture beside it.
void PollMarker(u32 frame) {
  static const char* marker = std::getenv("OXBARROW_GPU_CAPTURE_MARKER");
  static u64 nextPoll = 0;
  if (marker == nullptr || *marker == '\0') return;
  const u64 now = static_cast<u64>(platform::SteadyNanos());
  // Looks at the disk once a second at most, however many frames go by.
  if (now < nextPoll) return;
  nextPoll = now + kSecond;
  std::error_code error;
  // remove returns true only if the file was there, so one marker gives one request; with `error`
  // a failure does not throw. The request names the current frame, so that TakeRequest can still
  // accept it in the same encode_frame_capture call.
  if (std::filesystem::remove(marker, error)) Request(std::string(marker) + ".bmp", frame);
}

void ReadEnvironmentOnce() {
  static bool read = false;
  if (std::exchange(read, true)) return;
  const char* path = std::getenv("OXBARROW_GPU_CAPTURE_PATH");
  if (path == nullptr) return;
  // Stays 60 when the variable is unset, is no number or does not fit: from_chars then leaves its
  // target alone.
  u32 frame = 60;
  if (const char* number = std::getenv("OXBARROW_GPU_CAPTURE_FRAME")) {
    std::from_chars(number, number + std::strlen(number), frame);
  }
  Request(path, frame);
}

// The path to capture this frame to; empty: not now.
std::string TakeRequest(u32 frame) {
  const std::lock_guard lock(g_captureRequest.mutex);
  const u32 requested = g_captureRequest.frame;
  // A request for a later frame stays in the slot.
  if (requested == kNoFrame || frame < requested) return {};
  g_captureRequest.frame = kNoFrame;
  // Frame 0 stands for the next frame encoded, whatever its number. A request for 60 waits through
  // 59 and is met at 60; if the first call comes at 61, it is logged and dropped instead of
  // capturing a different picture.
  if (requested == 0 || requested == frame) return std::move(g_captureRequest.path);
  Log.report(OCHRE_LOG_ERROR, "Missed requested frame capture {} (current frame {})", requested,
             frame);
  return {};
}

wgpu::Buffer CreateReadback(const char* label, u64 size) {
  wgpu::BufferDescriptor descriptor;
  descriptor.label = label;
  descriptor.size = size;
  descriptor.usage = wgpu::BufferUsage::MapRead | wgpu::BufferUsage::CopyDst;
  return webgpu::g_device.CreateBuffer(&descriptor);
}

// Lays the beginnings of the three buffers end to end in one file. In the small layout vertices
// start at 0, uniforms at 8192 and indices at 12288, 13312 bytes in all; the large one takes
// 212992.
std::unique_ptr<PendingFrameCapture> EncodeBufferCapture(const wgpu::CommandEncoder& encoder,
                                                         std::string path) {
  struct Layout {
    u64 vertex, uniform, index;
  };
  const bool large = std::getenv("OXBARROW_GPU_CAPTURE_LARGE_BUFFERS") != nullptr;
  const Layout bytes = large ? Layout{65536, 131072, 16384} : Layout{8192, 4096, 1024};
  auto capture = std::make_unique<PendingFrameCapture>();
  capture->size = bytes.vertex + bytes.uniform + bytes.index;
  capture->buffer = CreateReadback("GPU buffer diagnostic readback", capture->size);
  capture->rawBuffers = true;
  capture->path = std::move(path);
  encoder.CopyBufferToBuffer(gfx::g_vertexBuffer, 0, capture->buffer, 0, bytes.vertex);
  encoder.CopyBufferToBuffer(gfx::g_uniformBuffer, 0, capture->buffer, bytes.vertex, bytes.uniform);
  encoder.CopyBufferToBuffer(gfx::g_indexBuffer, 0, capture->buffer, bytes.vertex + bytes.uniform,
                             bytes.index);
  return capture;
}

bool IsBgra(wgpu::TextureFormat format) {
  return format == wgpu::TextureFormat::BGRA8Unorm || format == wgpu::TextureFormat::BGRA8UnormSrgb;
}

// Only formats of four bytes per pixel in red or blue first order, which the row size and the
// swapRedBlue flag of encode_frame_capture count on.
bool IsReadable(wgpu::TextureFormat format) {
  return IsBgra(format) || format == wgpu::TextureFormat::RGBA8Unorm ||
         format == wgpu::TextureFormat::RGBA8UnormSrgb;
}

}  // namespace

void request_frame_capture(u32 frame, const char* path) {
  Request(path != nullptr ? path : "frame_capture.bmp", frame);
}

std::unique_ptr<PendingFrameCapture> encode_frame_capture(const wgpu::CommandEncoder& encoder,
                                                          const webgpu::PresentSource& source,
                                                          u32 frame) {
  // Both come before TakeRequest, so that a request made here can be met in this very frame.
  PollMarker(frame);
  ReadEnvironmentOnce();
  std::string path = TakeRequest(frame);
  if (path.empty()) return nullptr;
  // Buffers need no picture, so this stands before the checks of the source.
  if (std::getenv("OXBARROW_GPU_CAPTURE_BUFFERS") != nullptr)
    return EncodeBufferCapture(encoder, std::move(path));
  if (!source.texture || source.size.width == 0 || source.size.height == 0 ||
      !IsReadable(source.format))
    return nullptr;

  auto capture = std::make_unique<PendingFrameCapture>();
  capture->width = source.size.width;
  capture->height = source.size.height;
  // WebGPU wants the rows of a texture copy at multiples of 256 bytes: 1366 pixels take 5464 bytes
  // and get 5632. write_bmp is given this stride along with the width, as the rows may end in
  // padding.
  capture->bytesPerRow = (source.size.width * 4 + 255) / 256 * 256;
  // Widened before the multiplication, which would otherwise be done in 32 bits.
  capture->size = u64{capture->bytesPerRow} * capture->height;
  capture->swapRedBlue = IsBgra(source.format);
  capture->buffer = CreateReadback("Visual validation frame capture", capture->size);
  wgpu::TexelCopyTextureInfo from;
  from.texture = source.texture;
  wgpu::TexelCopyBufferInfo to;
  to.buffer = capture->buffer;
  to.layout.bytesPerRow = capture->bytesPerRow;
  to.layout.rowsPerImage = capture->height;
  const wgpu::Extent3D size{capture->width, capture->height, 1};
  encoder.CopyTextureToBuffer(&from, &to, &size);
  if (std::getenv("OXBARROW_GPU_CAPTURE_ALSO_BUFFERS") != nullptr) {
    // Needs `path` whole, so it must come before the move below.
    capture->next = EncodeBufferCapture(encoder, path + ".buffers.bin");
  }
  capture->path = std::move(path);
  return capture;
}

void complete_frame_capture(const PendingFrameCapture& capture) {
  struct Result {
    wgpu::MapAsyncStatus status = wgpu::MapAsyncStatus::Error;
    std::string message;
  };
  // Shared: a wait that ran out leaves the callback pending.
  const auto result = std::make_shared<Result>();
  const wgpu::Future mapped =
      capture.buffer.MapAsync(wgpu::MapMode::Read, 0, capture.size, wgpu::CallbackMode::WaitAnyOnly,
                              [result](wgpu::MapAsyncStatus status, wgpu::StringView text) {
                                result->status = status;
                                // Copied into a string, because the view does not own its text.
                                result->message = std::string_view(text);
                              });
  // Short slices: a long wait may hold the device's own lock.
  wgpu::WaitStatus wait = wgpu::WaitStatus::TimedOut;
  // 5000 slices of 1,000,000 ns: gives up after about five seconds. A result other than a timeout
  // ends the loop early.
  for (int slice = 0; slice < 5000 && wait == wgpu::WaitStatus::TimedOut; ++slice) {
    wait = webgpu::g_instance.WaitAny(mapped, 1'000'000);
  }
  if (wait != wgpu::WaitStatus::Success || result->status != wgpu::MapAsyncStatus::Success) {
    Log.report(OCHRE_LOG_ERROR, "Frame capture readback failed wait={} map={} message={}",
               static_cast<u32>(wait), static_cast<u32>(result->status), result->message);
  } else {
    // The pointer is valid only until Unmap, so the file is written in between.
    const u8* bytes = static_cast<const u8*>(capture.buffer.GetConstMappedRange(0, capture.size));
    if (capture.rawBuffers) {
      const bool written = write_bytes(capture.path, bytes, capture.size);
      Log.report(OCHRE_LOG_INFO, "Captured GPU buffers to '{}' bytes={} ok={}", capture.path,
                 capture.size, written);
    } else if (write_bmp(capture.path, bytes, capture.width, capture.height, capture.bytesPerRow,
                         capture.swapRedBlue)) {
      Log.report(OCHRE_LOG_INFO, "Captured rendered frame to '{}' ({}x{})", capture.path,
                 capture.width, capture.height);
    } else {
      Log.report(OCHRE_LOG_ERROR, "Failed to write rendered frame capture to '{}'", capture.path);
    }
    capture.buffer.Unmap();
  }
  // Runs even when the readback above failed: the buffers have their own readback and their own
  // path.
  if (capture.next) complete_frame_capture(*capture.next);
}

}  // namespace ochre::present
