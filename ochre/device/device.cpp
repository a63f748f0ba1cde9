/*
 * Brings up WebGPU for one back end per attempt and takes it down again. An attempt runs in a
 * fixed order: instance, surface, adapter, device, surface configuration, copy pipeline,
 * swapchain. Each step reads globals that an earlier one has filled, so the steps cannot change
 * places. The adapter and device requests are asynchronous in the library, but are waited for
 * here, and their callbacks put the results into the globals. A failed attempt keeps the instance
 * for the next one, while shutdown writes the caches first and then lets go of everything.
 */
#include "ochre/device/device.h"

#include <SDL3/SDL_error.h>
#include <algorithm>
#include <cstdlib>
#include <optional>
#include <vector>

#include "ochre/core/config.h"
#include "ochre/core/log.h"
#include "ochre/device/blob_cache.h"
#include "ochre/device/device_loss.h"
#include "ochre/device/names.h"
#include "ochre/window/window.h"
#include "platform/memory_reuse.h"

// The library has this function, but its headers don't tell of it.
namespace dawn::native {
// Declared by hand, so a change of its parameters in the library shows up only when linking.
void PerformIdleTasks(const wgpu::Device& device);
}

namespace ochre {

std::mutex g_surfaceMutex;
std::mutex g_queueSubmitMutex;
std::atomic<bool> g_surfaceReconfigurePending{false};
std::atomic<bool> g_surfaceRecreatePending{false};

}  // namespace ochre

namespace ochre::webgpu {

wgpu::Instance g_instance;
wgpu::Adapter g_adapter;
wgpu::Device g_device;
wgpu::Queue g_queue;
wgpu::Surface g_surface;
// Undefined until ReadAdapterInfo stores what the adapter reports. Toggles and
// serialize_pipeline_caches decide by it.
wgpu::BackendType g_backendType = wgpu::BackendType::Undefined;
wgpu::AdapterInfo g_adapterInfo;
GraphicsConfig g_graphicsConfig;
bool g_bcTexturesSupported = false;

namespace {

constexpr Module Log{"ochre::gpu"};
// Five seconds. The adapter and the device request each get the whole of it, so one attempt can
// wait for up to ten.
constexpr u64 kStartupWaitNanos = 5'000'000'000;

// After start-up a GPU error means a wrong picture at best, so it ends the run.
std::atomic<bool> g_initialized{false};

// The instance record as the library reads it; its header has moved on since.
struct InstanceLimitsRecord {
  // Order and types of the fields are the library's binary layout, since CreateInstance casts the
  // record instead of converting it.
  const void* next;
  u32 timedWaitAny;
  size_t timedWaitAnyMaxCount;
};
struct InstanceRecord {
  const void* next;
  InstanceLimitsRecord features;
};

bool CreateInstance() {
  // Attempts with other back ends share one instance; only shutdown drops it.
  if (g_instance) return true;
  Log.report(OCHRE_LOG_INFO, "Creating WebGPU instance");
  // The 1 permits WaitAny with a timeout, which both start-up requests need; 64 is the most
  // futures that such a wait may take. The waits here take one.
  const InstanceRecord record{nullptr, {nullptr, 1, 64}};
  // Acquire takes over the reference that the C function returns, without adding a second one that
  // nobody would release.
  g_instance = wgpu::Instance::Acquire(
      wgpuCreateInstance(reinterpret_cast<const WGPUInstanceDescriptor*>(&record)));
  if (!g_instance) Log.report(OCHRE_LOG_ERROR, "Failed to create WebGPU instance");
  return static_cast<bool>(g_instance);
}

// A value without a case becomes Null and not Undefined, which would leave the choice of a back
// end to the library.
wgpu::BackendType BackendTypeOf(OchreBackend backend) {
  switch (backend) {
    case OCHRE_BACKEND_D3D11: return wgpu::BackendType::D3D11;
    case OCHRE_BACKEND_D3D12: return wgpu::BackendType::D3D12;
    case OCHRE_BACKEND_METAL: return wgpu::BackendType::Metal;
    case OCHRE_BACKEND_VULKAN: return wgpu::BackendType::Vulkan;
    case OCHRE_BACKEND_OPENGL: return wgpu::BackendType::OpenGL;
    case OCHRE_BACKEND_OPENGLES: return wgpu::BackendType::OpenGLES;
    case OCHRE_BACKEND_WEBGPU: return wgpu::BackendType::WebGPU;
    default: return wgpu::BackendType::Null;
  }
}

// The message need not end in a zero byte, so its length goes along as the precision. The cap also
// keeps the cast to int in range: of 2000 bytes the first 512 are shown.
void SetSdlError(const char* what, std::string_view message) {
  SDL_SetError("%s: %.*s", what, static_cast<int>(std::min<size_t>(message.size(), 512)),
               message.data());
}

// Success is read from g_adapter, so it must be empty beforehand, or an adapter from an earlier
// attempt would pass for the new one. initialize sees to that with ReleaseDevice.
bool RequestAdapter(wgpu::BackendType backend) {
  wgpu::RequestAdapterOptions options;
  options.powerPreference = wgpu::PowerPreference::HighPerformance;
  options.backendType = backend;
  options.compatibleSurface = g_surface;
  const wgpu::Future request = g_instance.RequestAdapter(
      &options, wgpu::CallbackMode::WaitAnyOnly,
      [](wgpu::RequestAdapterStatus status, wgpu::Adapter adapter, wgpu::StringView message) {
        if (status == wgpu::RequestAdapterStatus::Success) {
          g_adapter = std::move(adapter);
          return;
        }
        Log.report(OCHRE_LOG_WARNING, "Adapter request failed: {}", std::string_view(message));
        SetSdlError("Graphics adapter unavailable", message);
      });
  // With WaitAnyOnly the callback runs inside this call, on this thread, so g_adapter is settled
  // once the wait succeeds. A successful wait only means that the request was answered; the answer
  // may still be a refusal, which is why g_adapter is tested below.
  const wgpu::WaitStatus wait = g_instance.WaitAny(request, kStartupWaitNanos);
  if (wait != wgpu::WaitStatus::Success) {
    Log.report(OCHRE_LOG_ERROR, "Failed to create {} adapter: {}", NameOf(backend), NameOf(wait));
    SDL_SetError("Graphics adapter request did not complete within its startup deadline");
    return false;
  }
  if (!g_adapter)
    Log.report(OCHRE_LOG_ERROR, "No {} adapter is available on this system", NameOf(backend));
  return static_cast<bool>(g_adapter);
}

std::string_view OrUnknown(wgpu::StringView text) {
  const std::string_view view = text;
  return view.empty() ? "Unknown" : view;
}

// Must run before RequestDevice, because Toggles depends on the back end. That is taken from the
// adapter itself and not from what was asked for.
void ReadAdapterInfo() {
  g_adapterInfo = wgpu::AdapterInfo();
  g_adapter.GetInfo(&g_adapterInfo);
  g_backendType = g_adapterInfo.backendType;
  Log.report(OCHRE_LOG_INFO,
             "Graphics adapter information\n  API: {}\n  Device: {} ({})\n  Driver: {}",
             NameOf(g_backendType), OrUnknown(g_adapterInfo.device),
             NameOf(g_adapterInfo.adapterType), OrUnknown(g_adapterInfo.description));
}

// Asks for as much as the adapter offers in the limits named here. Those not named stay undefined,
// and the device then gets the WebGPU defaults.
wgpu::Limits RequiredLimits(const wgpu::Limits& supported) {
  wgpu::Limits required;
  // Undefined means "use the default", while a zero would be taken as a limit of none.
  const auto take = [](u32 value) { return value == 0 ? wgpu::kLimitU32Undefined : value; };
  required.maxTextureDimension1D = take(supported.maxTextureDimension1D);
  required.maxTextureDimension2D = take(supported.maxTextureDimension2D);
  required.maxTextureDimension3D = take(supported.maxTextureDimension3D);
  required.maxTextureArrayLayers = take(supported.maxTextureArrayLayers);
  required.maxDynamicStorageBuffersPerPipelineLayout =
      take(supported.maxDynamicStorageBuffersPerPipelineLayout);
  required.maxStorageBuffersPerShaderStage = take(supported.maxStorageBuffersPerShaderStage);
  // For alignments smaller is the stronger demand: asking for less than the adapter offers makes
  // the request fail, asking for more does not. An offer of 256 stays 256, one of 16 becomes 64.
  required.minUniformBufferOffsetAlignment =
      std::max(supported.minUniformBufferOffsetAlignment, 64u);
  required.minStorageBufferOffsetAlignment =
      std::max(supported.minStorageBufferOffsetAlignment, 16u);
  Log.report(OCHRE_LOG_INFO,
             "Using limits:\n  maxTextureDimension1D: {}\n  maxTextureDimension2D: {}\n  "
             "maxTextureDimension3D: {}\n"
             "  maxTextureArrayLayers: {}\n  maxDynamicStorageBuffersPerPipelineLayout: {}\n"
             "  maxStorageBuffersPerShaderStage: {}\n  minUniformBufferOffsetAlignment: {}\n"
             "  minStorageBufferOffsetAlignment: {}",
             required.maxTextureDimension1D, required.maxTextureDimension2D,
             required.maxTextureDimension3D, required.maxTextureArrayLayers,
             required.maxDynamicStorageBuffersPerPipelineLayout,
             required.maxStorageBuffersPerShaderStage, required.minUniformBufferOffsetAlignment,
             required.minStorageBufferOffsetAlignment);
  return required;
}

// Requests only what the adapter offers, since a single missing feature makes the whole device
// request fail. Sets g_bcTexturesSupported on the way, starting from false because an earlier
// attempt may have found another adapter.
std::vector<wgpu::FeatureName> RequiredFeatures() {
  std::vector<wgpu::FeatureName> features;
  bool synchronised = false;
  g_bcTexturesSupported = false;
  wgpu::SupportedFeatures offered;
  g_adapter.GetFeatures(&offered);
  for (size_t i = 0; i < offered.featureCount; ++i) {
    const wgpu::FeatureName feature = offered.features[i];
    if (feature == wgpu::FeatureName::TextureCompressionBC) {
      g_bcTexturesSupported = true;
    } else if (feature == wgpu::FeatureName::ImplicitDeviceSynchronization) {
      synchronised = true;
    } else if (feature != wgpu::FeatureName::DualSourceBlending) {
      // Only the three features named here reach the push_back below; DualSourceBlending does so
      // without a flag of its own.
      continue;
    }
    features.push_back(feature);
  }
  if (!synchronised) {
    Log.report(OCHRE_LOG_WARNING,
               "Adapter does not support ImplicitDeviceSynchronization; multi-threaded "
               "presentation is not safe on this "
               "device.");
  }
  return features;
}

// Robustness stays on, although it costs a little: guest vertices choose matrices and array
// elements, and must not read beyond them.
std::vector<const char*> Toggles() {
  // Pointers to literals, so they stay valid after the vector is gone.
  std::vector<const char*> toggles{"use_dxc", "use_user_defined_labels_in_backend",
                                   "disable_symbol_renaming", "enable_immediate_error_handling",
                                   // We write every byte of what we upload.
                                   "disable_lazy_clear_for_mapped_at_creation_buffer"};
  // Only the presence of the variable counts: set to "0" it still turns validation on.
  if (std::getenv("OXBARROW_VALIDATE_GPU") == nullptr) {
    toggles.push_back("skip_validation");
  } else {
    Log.report(OCHRE_LOG_INFO, "WebGPU validation and robustness enabled for runtime verification");
  }
  if (g_backendType == wgpu::BackendType::Vulkan)
    toggles.push_back("vulkan_monolithic_pipeline_cache");
  return toggles;
}

void OnUncapturedError(const wgpu::Device&, wgpu::ErrorType type, wgpu::StringView message) {
  // The flag is false until initialize has finished, and again from shutdown on. An error in a
  // first attempt is therefore a mere warning, and another back end can be tried.
  if (g_initialized)
    Log.fatal("WebGPU error {}: {}", static_cast<u32>(type), std::string_view(message));
  Log.report(OCHRE_LOG_WARNING, "WebGPU error {}: {}", static_cast<u32>(type),
             std::string_view(message));
}

// Only writes the loss down, as it may be called on any thread in the middle of library work;
// fail_if_device_lost acts on it later. Releasing the device ourselves arrives here as Destroyed,
// which note_device_lost ignores.
void OnDeviceLost(const wgpu::Device&, wgpu::DeviceLostReason reason, wgpu::StringView message) {
  note_device_lost(reason, message);
}

void OnMessage(wgpu::LoggingType type, wgpu::StringView message) {
  // Stays in force for a type that none of the four cases names.
  OchreLogLevel level = OCHRE_LOG_FATAL;
  switch (type) {
    case wgpu::LoggingType::Verbose: level = OCHRE_LOG_DEBUG; break;
    case wgpu::LoggingType::Info: level = OCHRE_LOG_INFO; break;
    case wgpu::LoggingType::Warning: level = OCHRE_LOG_WARNING; break;
    case wgpu::LoggingType::Error: level = OCHRE_LOG_ERROR; break;
  }
  Log.report(level, "WebGPU message: {}", std::string_view(message));
}

bool RequestDevice(const wgpu::Limits& limits) {
  // Both vectors must live until the request is made: the descriptor holds only pointers into
  // them.
  const std::vector<wgpu::FeatureName> features = RequiredFeatures();
  const std::vector<const char*> toggles = Toggles();
  wgpu::DawnTogglesDescriptor toggleRecord;
  toggleRecord.enabledToggleCount = toggles.size();
  toggleRecord.enabledToggles = toggles.data();

  wgpu::DeviceDescriptor descriptor;
  wgpu::DawnCacheDeviceDescriptor cache;
  cache.loadDataFunction = load_from_cache;
  cache.storeDataFunction = store_to_cache;
  // The extensions form a chain: descriptor, then toggles, then cache. Without this link the
  // library would never call the two blob callbacks.
  toggleRecord.nextInChain = &cache;
  descriptor.nextInChain = &toggleRecord;
  descriptor.requiredFeatureCount = features.size();
  descriptor.requiredFeatures = features.data();
  descriptor.requiredLimits = &limits;
  descriptor.SetUncapturedErrorCallback(OnUncapturedError);
  descriptor.SetDeviceLostCallback(wgpu::CallbackMode::AllowSpontaneous, OnDeviceLost);

  const wgpu::Future request = g_adapter.RequestDevice(
      &descriptor, wgpu::CallbackMode::WaitAnyOnly,
      [](wgpu::RequestDeviceStatus status, wgpu::Device device, wgpu::StringView message) {
        if (status == wgpu::RequestDeviceStatus::Success) {
          g_device = std::move(device);
          return;
        }
        Log.report(OCHRE_LOG_WARNING, "Device request failed: {}", std::string_view(message));
        SetSdlError("Graphics device unavailable", message);
      });
  // As with the adapter, the callback has run by the time this succeeds, and g_device tells
  // whether the request was granted.
  const wgpu::WaitStatus wait = g_instance.WaitAny(request, kStartupWaitNanos);
  if (wait != wgpu::WaitStatus::Success) {
    Log.report(OCHRE_LOG_ERROR, "Failed to create device: {}", NameOf(wait));
    SDL_SetError("Graphics device request did not complete within its startup deadline");
    return false;
  }
  if (!g_device) return false;
  g_device.SetLoggingCallback(OnMessage);
  g_queue = g_device.GetQueue();
  return true;
}

// WebGPU knows one and four samples.
u32 SupportedSamples(u32 wanted) {
  // 0 and 1 give 1, 4 gives 4, and 2 or 8 also give 4, with a line in the log.
  if (wanted <= 1) return 1;
  if (wanted != 4)
    Log.report(OCHRE_LOG_INFO, "{} samples are not available on this device; using 4", wanted);
  return 4;
}

bool ChooseSurfaceConfiguration() {
  wgpu::SurfaceCapabilities capabilities;
  const wgpu::Status status = g_surface.GetCapabilities(g_adapter, &capabilities);
  if (status != wgpu::Status::Success) {
    Log.report(OCHRE_LOG_ERROR, "Failed to get surface capabilities: {}", "Error");
    return false;
  }
  if (capabilities.formatCount == 0) {
    Log.report(OCHRE_LOG_ERROR, "Surface has no formats");
    return false;
  }
  if (capabilities.presentModeCount == 0) {
    Log.report(OCHRE_LOG_ERROR, "Surface has no present modes");
    return false;
  }
  const wgpu::TextureFormat format = best_surface_format(capabilities);
  for (size_t i = 0; i < capabilities.presentModeCount; ++i) {
    Log.report(OCHRE_LOG_INFO, "Surface offers present mode {}",
               NameOf(capabilities.presentModes[i]));
  }
  const wgpu::PresentMode mode = best_present_mode(capabilities);
  Log.report(OCHRE_LOG_INFO, "Using surface format {}, present mode {}", NameOf(format),
             NameOf(mode));

  wgpu::SurfaceConfiguration& surface = g_graphicsConfig.surfaceConfiguration;
  // Starts afresh, so nothing of an earlier attempt remains. Width and height are 0 until
  // initialize fills them in.
  surface = wgpu::SurfaceConfiguration();
  surface.format = format;
  // Masked, because configuring a surface with a usage it lacks is an error. A surface that offers
  // only RenderAttachment gets just that.
  surface.usage = (wgpu::TextureUsage::RenderAttachment | wgpu::TextureUsage::CopySrc |
                   wgpu::TextureUsage::CopyDst) &
                  capabilities.usages;
  surface.presentMode = mode;
  return true;
}

void ReleaseDevice() {
  g_queue = nullptr;
  g_device = nullptr;
  g_adapter = nullptr;
}

}  // namespace

// Meaningful only after ReadAdapterInfo; an empty record, as after shutdown, gives false.
bool draws_in_software() { return g_adapterInfo.adapterType == wgpu::AdapterType::CPU; }

bool initialize(OchreBackend backend) {
  if (!CreateInstance()) return false;
  const wgpu::BackendType type = BackendTypeOf(backend);
  Log.report(OCHRE_LOG_INFO, "Attempting to initialize {}", NameOf(type));
  ReleaseDevice();
  // note_device_lost keeps the first loss and ignores later ones, so an old record would make
  // fail_if_device_lost end the run although the new device works.
  forget_device_loss();
  g_backendType = wgpu::BackendType::Undefined;

  // A failed attempt leaves nothing but the instance behind: its window goes away, too.
  const auto fail = [] {
    g_surface = nullptr;
    ReleaseDevice();
    return false;
  };
  {
    const window::SurfaceLock surfaceLock;
    if (!create_surface()) return fail();
  }
  if (!RequestAdapter(type)) return fail();
  ReadAdapterInfo();
  // The driver's scratch memory for a picture is megabytes, freed after each.
  if (draws_in_software()) platform::KeepFreedMemory();
  wgpu::Limits supported;
  g_adapter.GetLimits(&supported);
  if (!RequestDevice(RequiredLimits(supported))) return fail();

  g_graphicsConfig.depthFormat = wgpu::TextureFormat::Depth32Float;
  g_graphicsConfig.msaaSamples = SupportedSamples(g_config.msaa);
  g_graphicsConfig.maxTextureAnisotropy = g_config.maxTextureAnisotropy;
  g_graphicsConfig.textureAnisotropy = g_config.textureAnisotropy;
  // The adapter's own figure, which RequiredLimits has also asked the device for. A 0 stays 0,
  // meaning not known.
  g_graphicsConfig.maxTextureSize = supported.maxTextureDimension2D;
  if (!ChooseSurfaceConfiguration()) return fail();

  const OchreWindowSize size = window::get_window_size();
  g_graphicsConfig.surfaceConfiguration.width = size.nativeFbWidth;
  g_graphicsConfig.surfaceConfiguration.height = size.nativeFbHeight;
  create_copy_pipeline();
  {
    const window::SurfaceLock surfaceLock;
    resize_swapchain(size.fbWidth, size.fbHeight, size.nativeFbWidth, size.nativeFbHeight, true);
  }
  // Last, so that errors in the steps above do not end the run on a first start.
  g_initialized = true;
  return true;
}

void serialize_pipeline_caches() {
  if (!g_device || g_backendType != wgpu::BackendType::Vulkan) return;
  // Gives the library the moment to hand its pipeline cache to store_to_cache, before the ages of
  // the blobs are written.
  dawn::native::PerformIdleTasks(g_device);
  save_blob_ages();
}

void shutdown() {
  // First, as it needs both g_device and g_backendType, which are cleared below.
  serialize_pipeline_caches();
  // Before the objects go, so that an error raised while they are released is only a warning.
  g_initialized = false;
  release_targets();
  g_CopyBindGroupLayout = nullptr;
  g_CopyPipeline = nullptr;
  g_queue = nullptr;
  g_surface = nullptr;
  g_device = nullptr;
  g_adapter = nullptr;
  g_adapterInfo = wgpu::AdapterInfo();
  g_instance = nullptr;
  g_backendType = wgpu::BackendType::Undefined;
  // After the device, which may call the blob callbacks as long as it exists; a later call would
  // open the file again.
  cache_shutdown();
}

}  // namespace ochre::webgpu
