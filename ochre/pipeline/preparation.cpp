#include "ochre/pipeline/preparation.h"

#include <thread>

#include "ochre/device/device.h"
#include "ochre/pipeline/efb_clear.h"
#include "ochre/pipeline/pipeline_registry.h"
#include "ochre/sampling/copy_conversion.h"
#include "ochre/sampling/palette_conversion.h"
#include "ochre/staging/staging.h"
#include "ochre/texture/cmpr_decode.h"
#include "platform/thread.h"

namespace ochre::gfx {
namespace {

std::thread& g_preparation = *new std::thread;  // start and stop only

void QueueClears(u32 samples) {
  for (u32 mask = 1; mask < 8; ++mask) {
    clear::PipelineConfig config;
    config.msaaSamples = samples;
    config.colorUpdate = (mask & 1) != 0;
    config.alphaUpdate = (mask & 2) != 0;
    config.depthUpdate = (mask & 4) != 0;
    prewarm_pipeline(
        ShaderType::Clear, config, [config] { return clear::create_pipeline(config); }, 0);
  }
}

// Whoever writes into a buffer first waits until all of it is cleared. The last word is never
// staged: the first frame may be writing the others right now.
void TouchStaging() {
  constexpr u32 kZero = 0;
  for (const wgpu::Buffer& buffer :
       {g_vertexBuffer, g_uniformBuffer, g_indexBuffer, g_storageBuffer})
    webgpu::g_queue.WriteBuffer(buffer, buffer.GetSize() - sizeof(kZero), &kZero, sizeof(kZero));
}

}  // namespace

void start_preparation() {
  const u32 samples = webgpu::g_graphicsConfig.msaaSamples;
  QueueClears(samples);
  if (samples != 1) QueueClears(1);  // textures that the game draws into
  g_preparation = std::thread([] {
    platform::NameCurrentThread("Ochre prepare");
    TouchStaging();  // holds the device's lock, so not at a low priority
    platform::SetCurrentThreadPriority(platform::ThreadPriority::BelowNormal);
    tex_copy_conv::prepare();
    tex_palette_conv::prepare();
    tex_cmpr_decode::prepare();
  });
}

void finish_preparation() {
  if (g_preparation.joinable()) g_preparation.join();
}

}  // namespace ochre::gfx
