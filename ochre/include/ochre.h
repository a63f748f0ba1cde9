// The renderer's interface for the host program: start and stop, frames, window events, options
// and statistics.
//
// Functions have C linkage but are called from C++: exceptions of the host's own callbacks pass
// through them, except through ochre_initialize, which reports every failure in its result. Unless
// a line says otherwise, a function belongs to the main thread.
#pragma once

#include <SDL3/SDL_events.h>

#include <atomic>

#include "platform/types.h"
#include "vi.h"

struct SDL_Window;

enum OchreLogLevel : u32 {
  OCHRE_LOG_DEBUG = 0,
  OCHRE_LOG_INFO = 1,
  OCHRE_LOG_WARNING = 2,
  OCHRE_LOG_ERROR = 3,
  OCHRE_LOG_FATAL = 4,
};

enum OchreBackend : u32 {
  OCHRE_BACKEND_AUTO = 0,
  OCHRE_BACKEND_D3D11 = 1,
  OCHRE_BACKEND_D3D12 = 2,
  OCHRE_BACKEND_METAL = 3,
  OCHRE_BACKEND_VULKAN = 4,
  OCHRE_BACKEND_OPENGL = 5,
  OCHRE_BACKEND_OPENGLES = 6,
  OCHRE_BACKEND_WEBGPU = 7,
  OCHRE_BACKEND_NULL = 8,
};

enum OchreDisplayMode : u32 {
  OCHRE_DISPLAY_WINDOWED = 0,
  OCHRE_DISPLAY_BORDERLESS = 1,  // fullscreen in the desktop's mode
  OCHRE_DISPLAY_EXCLUSIVE = 2,   // fullscreen in a mode of its own
};

struct OchreWindowSize {
  u32 width, height;                  // in points
  u32 fbWidth, fbHeight;              // the render frame buffer
  u32 nativeFbWidth, nativeFbHeight;  // in pixels
  f32 scale;                          // display scale
};

enum OchreEventType : u32 {
  OCHRE_NONE = 0,  // ends the list
  OCHRE_EXIT = 1,
  OCHRE_SDL_EVENT = 2,           // sdl
  OCHRE_WINDOW_MOVED = 3,        // windowPos
  OCHRE_WINDOW_RESIZED = 4,      // windowSize
  OCHRE_CONTROLLER_ADDED = 5,    // controller
  OCHRE_CONTROLLER_REMOVED = 6,  // controller
  OCHRE_PAUSED = 7,
  OCHRE_UNPAUSED = 8,
  OCHRE_DISPLAY_SCALE_CHANGED = 9,  // windowSize
};

struct OchreWindowPos {
  s32 x, y;
};

struct OchreEvent {
  OchreEventType type;
  union alignas(8) {
    SDL_Event sdl;
    OchreWindowPos windowPos;
    OchreWindowSize windowSize;
    u32 controller;
  };
};

using OchreLogCallback = void (*)(u32 level, const char* module, const char* text, u32 length);

// Strings are UTF-8 and are copied by ochre_initialize; the icon must stay valid for the run.
struct OchreConfig {
  const char* appName;
  const char* configPath;  // null: a folder below the player's preferences
  const char* cachePath;
  const char* basePath;  // data beside the program; may be null
  u32 desiredBackend;    // OchreBackend
  u32 msaa;              // samples: 1, 2, 4 or 8
  u16 maxTextureAnisotropy;
  u16 textureAnisotropy;
  bool startFullscreen;
  bool allowJoystickBackgroundEvents;
  bool pauseOnFocusLost;
  bool textureReplacements;
  bool textureDumps;
  bool disableCopyFilter;
  bool perPixelLighting;
  u32 textureUpscaleFactor;  // 0, 2 or 4
  u32 textureUpscaleMaxSource;
  f32 textureUpscaleSharpen;
  bool windowPositionSet;
  s32 windowPosX, windowPosY;
  u32 windowWidth, windowHeight;
  const u8* iconRGBA8;
  u32 iconWidth, iconHeight;
  OchreLogCallback logCallback;  // called on any thread; null: lines go to standard error
  u32 logLevel;                  // lowest OchreLogLevel that is reported
  void (*imGuiInitCallback)(const OchreWindowSize*);
  void* reserved;
  const char* pipelineCachePath;  // null: cachePath
};

struct OchreInfo {
  u32 backend;  // OchreBackend in use
  const char* configPath;
  const char* cachePath;
  SDL_Window* window;
  OchreWindowSize windowSize;
  u32 failed;  // non-zero: no back end could be started, and errorMessage says why
  const char* errorMessage;
};

// Read without a lock. The last five describe the last finished frame.
struct OchreStats {
  std::atomic<u32> queuedPipelines;
  std::atomic<u32> createdPipelines;
  std::atomic<u32> drawCount;
  std::atomic<u32> mergedDrawCount;
  std::atomic<u32> vertexBytes;
  std::atomic<u32> indexBytes;
  std::atomic<u32> textureBytes;
};

// The presents of the last second; zeros when there were none.
struct OchrePresentTiming {
  u64 totalPresents;
  u32 recentPresents;
  f64 framesPerSecond;
  f64 meanMs;
  f64 p95Ms;
  f64 deviationMs;
  f64 uniqueFramesPerSecond;  // without repeated images
};

struct OchreFrameInterpolationDiagnostics {
  u32 targetFps;
  u32 slotLimit;
  u32 interpolatedFrames;
  u32 candidates;
  u32 matchable;
  u32 matches;
  u32 eligible;
  u32 replaySafe;
  u64 framesSealed;
  u64 framesLowMatch;
  u64 framesReplayUnsafe;
  u64 slotReductions;
  u64 lateSealDrops;
};

// Time that recording draws took, by stage: draws, textures, static textures, bindings, uniforms.
struct OchreProducerTiming {
  f64 windowMs;
  f64 stageMs[5];
  u64 stageCalls[5];
  u64 stageSamples[5];
};

struct OchreTextureUpscaleStats {
  u64 upscaled, reused, skipped, pending, gpuCacheBytes, cpuMicroseconds;
};

extern "C" {

// ---- Life ----

OchreInfo ochre_initialize(int argc, char** argv, OchreConfig* config);
void ochre_shutdown();  // safe when never started

// ---- Frames ----

// The events since the last call, ended by OCHRE_NONE; valid until the next call.
const OchreEvent* ochre_update();
// Opens a frame; true at once when one is open. False: not now, try again. Also on the GX consumer.
bool ochre_begin_frame();
// Finishes the open frame and hands it to presentation. May run the wait callback first.
void ochre_end_frame();
// Begins the overlay's frame, unless it has begun. Only when there are windows to issue in it.
void ochre_wait_for_frame_worker();
// Called between 1 ms slices while ochre_end_frame waits for the frame before.
void ochre_set_frame_worker_wait_callback(void (*callback)());
// False marks the calling thread as one that must make no window-system call.
void ochre_set_thread_event_pump(bool pumps);
// Before ochre_initialize: frames start from the frame buffer of the frame before.
void ochre_set_efb_persistence(bool persistent);
// When presents are due, in steady-clock nanoseconds; (0, 0): as soon as possible.
void ochre_set_present_schedule(u64 base, u64 interval);
void ochre_report_producer_paced(bool paced);
// How many presents may be ahead of the GPU; each waits for that for at most 100 ms. 0: no limit.
void InstallDxgiFrameLatencyLimit(u32 frames);

// ---- Command stream; also on the GX consumer ----

void ochre_set_async_decoder(bool enabled);  // before ochre_initialize
bool ochre_async_decoder_enabled();
void ochre_stream_flush();
void ochre_stream_sync();
void ochre_stream_shutdown();
bool ochre_stream_idle();
bool ochre_on_decoder_thread();     // any thread
u32 ochre_get_decoder_thread_id();  // any thread; 0: none
void ochre_set_stream_callback(void (*callback)(u32 id, const u8* payload, u32 size));
// Runs the stream callback at this position of the stream.
void ochre_stream_host_callback(u32 id, const u8* payload, u32 size);
// Writes copies of the open frame into guest memory and waits for them: all, or the one to this
// address. False: at least one failed. Main thread.
bool ochre_flush_efb_copies_to_ram();
bool ochre_flush_efb_copy_to_ram(const void* destination);
// generation: a number that changes with the bytes, all ones = unknown. notify: the renderer wrote.
void ochre_set_guest_write_hooks(u64 (*generation)(const void*, u64), void (*notify)(void*, u64));

// ---- Window and picture ----

// The player has closed the window, but ochre_update wasn't called for a second. Any thread.
bool ochre_close_request_ignored();
u32 ochre_get_display_mode();
void ochre_set_display_mode(u32 mode);
// The game picture's rectangle as fractions of the window; untouched before the first picture.
void ochre_get_present_viewport_fraction(f32* x, f32* y, f32* width, f32* height);
// 120, 180 or 240 images a second; anything else switches interpolation off.
void ochre_set_frame_interpolation_fps(u32 fps);
u32 ochre_get_frame_interpolation_fps();
void ochre_get_frame_interpolation_diagnostics(OchreFrameInterpolationDiagnostics* diagnostics);

// ---- Options ----

void ochre_set_disable_copy_filter(bool disabled);
void ochre_set_texture_anisotropy(u16 level);
void ochre_set_per_pixel_lighting(bool enabled);
void ochre_set_texture_upscale(u32 factor, u32 maxSource, f32 sharpen);
OchreTextureUpscaleStats ochre_get_texture_upscale_stats();
void ochre_set_parallel_texture_decode(bool enabled);
void ochre_set_gpu_cmpr_decode(bool enabled);
void ochre_set_skip_unready_pipelines(bool skip);
bool ochre_get_skip_unready_pipelines();

// ---- Statistics and diagnostics; any thread ----

u32 ochre_get_backend();
const char* ochre_get_adapter_name();  // the graphics card; empty before the start; main thread
u32 ochre_get_msaa_samples();
u32 ochre_get_queued_pipeline_count();
u64 ochre_get_texture_upload_bytes_total();
const OchreStats* ochre_get_stats();
void ochre_set_producer_profiling(bool enabled);
void ochre_get_producer_timing(OchreProducerTiming* timing);
void ochre_get_present_timing(OchrePresentTiming* timing);
u64 ochre_get_present_count();
u64 ochre_last_present_steady_nanos();
// The started ones of frame worker and presenter; returns how many were written.
u32 ochre_get_render_thread_ids(u32* ids, u32 capacity);
// Writes frame number `frame` as a BMP file; 0: the next one. Null: "frame_capture.bmp".
void ochre_request_frame_capture(u32 frame, const char* path);
// Names every draw of the next frame, or of the next frames, in "<base>.draws.txt",
// beside a picture "<base>.bmp". Null: "draw_dump".
void ochre_request_draw_dump(const char* base);
void ochre_request_draw_dump_burst(const char* base, u32 frames);
bool ochre_draw_dump_active();  // for the frame that is being recorded

// ---- Overlay ----

// A texture id for Dear ImGui from width x height RGBA8 pixels.
void* ochre_imgui_add_texture(u32 width, u32 height, const u8* pixels);
void ochre_pop_debug_group();
}
