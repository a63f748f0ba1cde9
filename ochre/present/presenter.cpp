// Shows composed images: the presenter thread and what happens to one image.
#include <SDL3/SDL_error.h>
#include <SDL3/SDL_thread.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <thread>

#include "ochre/core/log.h"
#include "ochre/present/present_statistics.h"
#include "ochre/present/presentation.h"
#include "ochre/window/window.h"
#include "platform/precise_sleep.h"
#include "platform/thread.h"

namespace ochre::present {
namespace {

constexpr Module Log{"ochre"};
constexpr u64 kMilli = 1'000'000;
constexpr u64 kStall = 250 * kMilli;
constexpr u64 kRebuildPause = 5'000 * kMilli;
constexpr s64 kSpinNanos = 400'000;
constexpr size_t kQueueFrames = 2;
// How long after the tick that ends a frame its image is due.
constexpr u64 kPresentDelay = 6'500'000;

std::atomic<u64> g_presentScheduleBaseNanos{0};
std::atomic<u64> g_presentScheduleIntervalNanos{0};

struct Presenter {
  std::mutex mutex;
  std::condition_variable changed;
  std::thread thread;
  std::deque<PresentationJob> queue;  // under mutex, as the rest
  bool stop = false;
  bool finished = false;
  u64 lastDropWarning = 0;
  std::atomic<bool> started{false};
  std::atomic<u32> threadId{0};
};
// Never destroyed: the process may end while the thread works, or hangs in the window system.
Presenter& g_presenter = *new Presenter;

u64 Now() { return static_cast<u64>(platform::SteadyNanos()); }

bool MustWaitForResize() { return window::native_resize_pending() || !window::is_presentable(); }

bool SurfaceFits() {
  const wgpu::SurfaceConfiguration& surface = webgpu::g_graphicsConfig.surfaceConfiguration;
  return window::native_window_size_matches(surface.width, surface.height);
}

// Null: nothing can be drawn now, and the flags say what the next frame has to repair.
wgpu::Texture AcquireSurfaceTexture() {
  if (!webgpu::g_surface) {
    g_surfaceReconfigurePending = true;
    return nullptr;
  }
  wgpu::SurfaceTexture acquired;
  webgpu::g_surface.GetCurrentTexture(&acquired);
  switch (acquired.status) {
    case wgpu::SurfaceGetCurrentTextureStatus::SuccessOptimal: return acquired.texture;
    case wgpu::SurfaceGetCurrentTextureStatus::SuccessSuboptimal:
      Log.report(OCHRE_LOG_INFO,
                 "Surface texture is suboptimal, deferring swapchain reconfiguration");
      g_surfaceReconfigurePending = true;
      return acquired.texture;
    case wgpu::SurfaceGetCurrentTextureStatus::Timeout:
      Log.report(OCHRE_LOG_WARNING, "Surface texture acquisition timed out");
      return nullptr;
    case wgpu::SurfaceGetCurrentTextureStatus::Outdated:
      Log.report(OCHRE_LOG_INFO, "Surface texture is {}, reconfiguring swapchain", "Outdated");
      g_surfaceReconfigurePending = true;
      return nullptr;
    case wgpu::SurfaceGetCurrentTextureStatus::Lost:
      Log.report(OCHRE_LOG_WARNING, "Surface texture is {}, requesting surface recreation", "Lost");
      g_surfaceRecreatePending = true;
      g_surfaceReconfigurePending = true;
      return nullptr;
    case wgpu::SurfaceGetCurrentTextureStatus::Error:
      Log.report(OCHRE_LOG_WARNING, "Surface texture is {}, deferring surface recovery", "Error");
      g_surfaceReconfigurePending = true;
      return nullptr;
  }
  Log.report(OCHRE_LOG_ERROR, "Failed to get surface texture: {}", "");
  return nullptr;
}

// A window that changed its size since the image was composed gets it stretched.
void DrawToSurface(const wgpu::CommandEncoder& encoder, const wgpu::Texture& surfaceTexture,
                   const PresentationImage& image) {
  wgpu::RenderPassColorAttachment color;
  color.view = surfaceTexture.CreateView();
  color.loadOp = wgpu::LoadOp::Clear;
  color.storeOp = wgpu::StoreOp::Store;
  color.clearValue = {0, 0, 0, 0};
  wgpu::RenderPassDescriptor descriptor;
  descriptor.label = "Presentation copy pass";
  descriptor.colorAttachmentCount = 1;
  descriptor.colorAttachments = &color;
  const wgpu::RenderPassEncoder pass = encoder.BeginRenderPass(&descriptor);
  pass.SetPipeline(webgpu::g_CopyPipeline);
  pass.SetBindGroup(0, image.copyBindGroup);
  const wgpu::SurfaceConfiguration& surface = webgpu::g_graphicsConfig.surfaceConfiguration;
  pass.SetViewport(0, 0, static_cast<f32>(surface.width), static_cast<f32>(surface.height), 0, 1);
  pass.Draw(3);
  pass.End();
}

// A texture is the surface's for one frame only, so drawing into it needs a new view each time.
// Some drivers make and free views only while the GPU stands still, and the device is locked
// meanwhile: every other thread then waits for a whole frame. Copying needs no view.
bool CanCopyToSurface(const wgpu::Texture& surfaceTexture, const PresentationImage& image) {
  return (surfaceTexture.GetUsage() & wgpu::TextureUsage::CopyDst) != wgpu::TextureUsage::None &&
         surfaceTexture.GetWidth() == image.texture.size.width &&
         surfaceTexture.GetHeight() == image.texture.size.height;
}

wgpu::CommandEncoder EncodeBlit(const wgpu::Texture& surfaceTexture,
                                const PresentationImage& image) {
  wgpu::CommandEncoderDescriptor encoderDescriptor;
  encoderDescriptor.label = "Presentation encoder";
  const wgpu::CommandEncoder encoder = webgpu::g_device.CreateCommandEncoder(&encoderDescriptor);
  if (CanCopyToSurface(surfaceTexture, image)) {
    wgpu::TexelCopyTextureInfo from;
    from.texture = image.texture.texture;
    wgpu::TexelCopyTextureInfo to;
    to.texture = surfaceTexture;
    encoder.CopyTextureToTexture(&from, &to, &image.texture.size);
  } else {
    DrawToSurface(encoder, surfaceTexture, image);
  }
  return encoder;
}

wgpu::Future AllSubmittedWork() {
  return webgpu::g_queue.OnSubmittedWorkDone(wgpu::CallbackMode::WaitAnyOnly,
                                             [](wgpu::QueueWorkDoneStatus, wgpu::StringView) {});
}

std::atomic<u32> g_frames{0};  // presents that may be ahead of the GPU; 0: any number

// Keeps presents from running ahead of the GPU, which would only add delay between a button and its
// picture. In short slices: the library's long wait holds up submissions.
class LatencyLimit {
 public:
  void WaitForRoom() {
    const u32 most = g_frames;
    for (int slice = 0; slice < 100 && IsFull(most); ++slice) {
      if (webgpu::g_instance.WaitAny(ahead_.front(), kMilli) == wgpu::WaitStatus::TimedOut)
        continue;
      ahead_.pop_front();
    }
    while (IsFull(most)) ahead_.pop_front();  // it hangs: the next present waits for a newer one
  }
  void PresentSubmitted() {
    if (g_frames != 0) ahead_.push_back(AllSubmittedWork());
  }
  void Forget() { ahead_.clear(); }

 private:
  bool IsFull(u32 most) const { return most != 0 && ahead_.size() >= most; }

  std::deque<wgpu::Future> ahead_;
};
LatencyLimit g_latencyLimit;  // the presenting thread

// Asks again and again, since a wait inside the library would hold the same locks.
void WaitForDrawing() {
  constexpr s64 kPause = 400'000;
  constexpr int kMostPauses = 1000;
  const wgpu::Future drawn = AllSubmittedWork();
  for (int pause = 0; pause < kMostPauses; ++pause) {
    if (webgpu::g_instance.WaitAny(drawn, 0) != wgpu::WaitStatus::TimedOut) return;
    platform::SleepUntil(platform::SteadyNanos() + kPause);
  }
}

void WaitUntilDue(const PresentationJob& job) {
  const u64 due = job.targetNanos != 0    ? job.targetNanos
                  : job.spacingNanos != 0 ? last_present_nanos() + job.spacingNanos
                                          : 0;
  if (due != 0) platform::SleepThenSpinUntil(static_cast<s64>(due), kSpinNanos);
}

struct JobTimes {
  u64 lock = 0, acquire = 0, encode = 0, finish = 0, submit = 0, present = 0;
  u64 drawing = 0;   // waits for the GPU,
  u64 schedule = 0;  // and for the image's time
  u64 Work() const { return acquire + encode + finish + submit + present; }
};

u64 Since(u64& start) {
  const u64 now = Now();
  return now - std::exchange(start, now);
}

bool Present(const PresentationJob& job, JobTimes& times) {
  u64 clock = Now();
  const window::SurfaceLock surfaceLock;
  const std::lock_guard lock(g_surfaceMutex);
  times.lock = Since(clock);
  if (MustWaitForResize() || (!g_surfaceReconfigurePending && webgpu::g_surface && !SurfaceFits()))
    return false;
  g_latencyLimit.WaitForRoom();
  times.drawing = Since(clock);
  const wgpu::Texture texture = AcquireSurfaceTexture();
  times.acquire = Since(clock);
  if (!texture) return false;
  const wgpu::CommandEncoder encoder = EncodeBlit(texture, *job.image);
  times.encode = Since(clock);
  wgpu::CommandBufferDescriptor descriptor;
  descriptor.label = "Presentation command buffer";
  const wgpu::CommandBuffer commands = encoder.Finish(&descriptor);
  times.finish = Since(clock);
  // Without a graphics card, presenting waits until all that was submitted is drawn, and the device
  // is locked meanwhile: the game and the frame worker would stand still for that time. So the next
  // frame stays back until this image is drawn and presented.
  const bool staysAlone = webgpu::draws_in_software();
  // An image that follows another of its frame holds its place: else the next frame's would
  // overtake it while it waits, and it would have to wait for their drawing, too.
  if (staysAlone && job.spacingNanos == 0) WaitUntilDue(job);
  times.schedule = Since(clock);
  std::unique_lock submissions(g_queueSubmitMutex);
  webgpu::g_queue.Submit(1, &commands);
  times.submit = Since(clock);
  if (staysAlone) {
    WaitForDrawing();
  } else {
    submissions.unlock();
  }
  times.drawing += Since(clock);
  WaitUntilDue(job);
  times.schedule += Since(clock);
  // The window may have changed while this image waited for its time.
  if (MustWaitForResize() || g_surfaceRecreatePending || !SurfaceFits()) return false;
  if (!staysAlone) submissions.lock();
  // The library tells nothing about the present; the next acquire notices what went wrong.
  wgpuSurfacePresent(webgpu::g_surface.Get());
  g_latencyLimit.PresentSubmitted();
  submissions.unlock();
  times.present = Since(clock);
  return true;
}

// A surface that is slow by itself three times in a row is made anew.
void CheckForStall(u64 total, const JobTimes& times) {
  static u32 s_consecutiveStalledPresents = 0;
  static u64 s_lastStallRebuild = 0;
  if (total < kStall) {
    s_consecutiveStalledPresents = 0;
    return;
  }
  bool rebuild = false;
  if (times.Work() < kStall) {
    s_consecutiveStalledPresents = 0;
  } else if (++s_consecutiveStalledPresents >= 3 &&
             (s_lastStallRebuild == 0 || Now() - s_lastStallRebuild >= kRebuildPause)) {
    rebuild = true;
    s_lastStallRebuild = Now();
    s_consecutiveStalledPresents = 0;
  }
  const auto ms = [](u64 nanos) { return static_cast<f64>(nanos) / 1e6; };
  Log.report(
      OCHRE_LOG_WARNING,
      "Presentation job took {:.1f} ms (surface lock {:.1f}, acquire {:.1f}, encode {:.1f}, "
      "finish {:.1f}, submit {:.1f}, drawing {:.1f}, schedule wait {:.1f}, present {:.1f}){}",
      ms(total), ms(times.lock), ms(times.acquire), ms(times.encode), ms(times.finish),
      ms(times.submit), ms(times.drawing), ms(times.schedule), ms(times.present),
      rebuild ? "; rebuilding the surface" : "");
  if (rebuild) g_surfaceReconfigurePending = true;
}

void PresentJob(const PresentationJob& job) {
  const u64 start = Now();
  if (g_surfaceReconfigurePending || MustWaitForResize()) return;
  JobTimes times;
  if (Present(job, times)) {
    if (!job.extra && job.publishNanos != 0) {
      add_present_cost({start - job.publishNanos, times.acquire, times.encode + times.finish,
                        times.submit, times.present});
    }
    record_successful_present(job.repeated);
  }
  CheckForStall(Now() - start, times);
}

void PresenterMain() {
  platform::NameCurrentThread("Ochre presenter");
  g_presenter.threadId = platform::CurrentThreadId();
  if (!SDL_SetCurrentThreadPriority(SDL_THREAD_PRIORITY_HIGH)) {
    Log.report(OCHRE_LOG_WARNING, "Could not raise the asynchronous presenter thread priority: {}",
               SDL_GetError());
  }
  std::unique_lock lock(g_presenter.mutex);
  while (true) {
    g_presenter.changed.wait(lock, [] { return g_presenter.stop || !g_presenter.queue.empty(); });
    if (g_presenter.queue.empty()) break;
    {
      const PresentationJob job = std::move(g_presenter.queue.front());
      g_presenter.queue.pop_front();
      lock.unlock();
      PresentJob(job);
    }
    lock.lock();
  }
  g_presenter.finished = true;
  g_presenter.changed.notify_all();
}

// Images that nobody has seen yet are worth less than the newest. Under the presenter's mutex.
void DropStaleJobs(u32 imagesPerFrame) {
  size_t dropped = 0;
  while (g_presenter.queue.size() >= kQueueFrames * imagesPerFrame) {
    g_presenter.queue.pop_front();
    ++dropped;
  }
  if (dropped == 0 || Now() - g_presenter.lastDropWarning < 1000 * kMilli) return;
  g_presenter.lastDropWarning = Now();
  Log.report(OCHRE_LOG_WARNING, "Presenter fell behind; dropped {} stale presentation jobs",
             dropped);
}

}  // namespace

void set_schedule(u64 baseNanos, u64 intervalNanos) {
  g_presentScheduleBaseNanos = baseNanos;
  g_presentScheduleIntervalNanos = intervalNanos;
}

u64 target_nanos(u32 image, u32 between) {
  const u64 base = g_presentScheduleBaseNanos;
  const u64 interval = g_presentScheduleIntervalNanos;
  if (base == 0 || interval == 0) return 0;
  return between == 0 ? base + kPresentDelay - interval : base + interval * image / (between + 1);
}

void publish_presentation(PresentationJob job, u32 imagesPerFrame, bool threaded) {
  if (!threaded && !g_presenter.started) {
    PresentJob(job);
    return;
  }
  const std::lock_guard lock(g_presenter.mutex);
  if (!g_presenter.started) {
    g_presenter.stop = false;
    g_presenter.finished = false;
    g_presenter.thread = std::thread(PresenterMain);
    g_presenter.started = true;
    Log.report(OCHRE_LOG_INFO, "Enabled bounded asynchronous presentation worker");
  }
  DropStaleJobs(imagesPerFrame);
  job.publishNanos = Now();
  g_presenter.queue.push_back(std::move(job));
  g_presenter.changed.notify_all();
}

bool stop_presenter() {
  if (g_presenter.started) {
    std::unique_lock lock(g_presenter.mutex);
    g_presenter.stop = true;
    g_presenter.changed.notify_all();
    // A window that the desktop hides can hold an acquire for ever.
    if (!g_presenter.changed.wait_for(lock, std::chrono::seconds(5),
                                      [] { return g_presenter.finished; })) {
      g_presenter.thread.detach();
      Log.report(OCHRE_LOG_WARNING,
                 "The presenter is stuck in the window system and is left behind");
      return false;
    }
    lock.unlock();
    g_presenter.thread.join();
    g_presenter.started = false;
    g_presenter.threadId = 0;
  }
  g_latencyLimit.Forget();
  return true;
}

u32 presenter_thread_id() { return g_presenter.threadId; }

}  // namespace ochre::present

void InstallDxgiFrameLatencyLimit(u32 frames) { ochre::present::g_frames = frames; }
