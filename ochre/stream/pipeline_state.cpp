/*
 * Finds a draw's pipeline and shader information in up to three steps. A memo of the last result
 * answers while its key is unchanged. Otherwise the full configuration is built and looked up in a
 * table of 1024 slots, and a miss there registers the pipelines. The memo points into the table,
 * so the two must be emptied together.
 */
#include "ochre/stream/pipeline_state.h"

#include <array>
#include <memory>

#include <xxhash.h>

#include "ochre/core/never_destroyed.h"
#include "ochre/core/render_target.h"
#include "ochre/pipeline/gx_pipeline.h"
#include "ochre/pipeline/pipeline_registry.h"
#include "ochre/state/gx_state.h"
#include "ochre/state/pipeline_config.h"

namespace ochre::gx::fifo {
namespace {

// The state did not change in anything that a pipeline depends on.
struct MemoKey {
  u32 stateEpoch = 0;
  u32 sampleCount = 0;
  GXPrimitive primitive{};
  GXVtxFmt format{};
  bool perPixelLighting = false;
  bool operator==(const MemoKey&) const = default;
};

struct CachedState {
  PipelineConfig config;
  PipelineState state;
};

constexpr u32 kCacheSize = 1024;

u64 RegisterPipeline(const PipelineConfig& config) {
  // The lambda carries its own copy of the configuration and does not depend on the caller's
  // object when it runs.
  return gfx::find_pipeline(gfx::ShaderType::GX, config,
                            [config] { return create_pipeline(config); });
}

PipelineState MakeState(const PipelineConfig& config) {
  PipelineState state{.dstAlpha = config.dstAlpha, .info = build_shader_info(config.shaderConfig)};
  if (config.shaderConfig.flags & kShaderPixelLighting) {
    // The fallback differs in one flag only. Without per-pixel lighting none is registered and its
    // id stays 0.
    PipelineConfig fallback = config;
    fallback.shaderConfig.flags &= ~kShaderPixelLighting;
    state.fallbackPipeline = RegisterPipeline(fallback);
  }
  state.pipeline = RegisterPipeline(config);
  return state;
}

NeverDestroyed<std::array<std::unique_ptr<CachedState>, kCacheSize>> s_cache;
MemoKey s_memoKey;
const PipelineState* s_memo = nullptr;

const PipelineState& FindState(const PipelineConfig& config) {
  std::unique_ptr<CachedState>& entry =
      s_cache.value[XXH3_64bits_withSeed(&config, sizeof(config), u64(gfx::ShaderType::GX)) %
                    kCacheSize];
  // The hash only picks the slot; the comparison decides. A collision replaces the older entry and
  // ends references to it.
  if (entry == nullptr || entry->config != config) {
    entry.reset(new CachedState{config, MakeState(config)});
  }
  return entry->state;
}

}  // namespace

const PipelineState& resolve_pipeline_state(GXPrimitive primitive, GXVtxFmt format) {
  const MemoKey key{g_gxState.stateEpoch, gfx::get_sample_count(), primitive, format,
                    g_perPixelLighting};
  if (s_memo == nullptr || key != s_memoKey) {
    PipelineConfig config;
    populate_pipeline_config(config, primitive, format);
    s_memo = &FindState(config);
    s_memoKey = key;
  }
  return *s_memo;
}

void forget_pipeline_states() {
  s_memo = nullptr;
  s_cache.value = {};
}

}  // namespace ochre::gx::fifo
