/*
 * Keeps running totals of compile times in atomics, because several threads may report at once.
 * Each report adds its times, raises the maximum, may log its own pipeline as slow and may print
 * the summary. The totals are updated one after another without a lock, so a summary can include
 * only part of a report that is being added. They are never reset, which makes the averages those
 * of the whole run.
 */
#include "ochre/pipeline/compile_statistics.h"

#include <xxhash.h>

#include <atomic>
#include <chrono>

#include "ochre/core/gx_trace.h"
#include "ochre/pipeline/pipeline_registry.h"
#include "ochre/state/key_queries.h"

namespace ochre::gx {
namespace {

constexpr u64 kSlowMicros = 20'000;
// Limits the log lines only. The 600th slow pipeline is still counted and shows in the summary.
constexpr u64 kMaxSlowReports = 599;
constexpr s64 kSummarySeconds = 10;

std::atomic<u64> sCompiledPipelines, sNewModules, sModuleMicros, sPipelineMicros,
    sMaxPipelineMicros, sSlowPipelines;
std::atomic<s64> sNextReport;

f64 Millis(u64 micros) { return static_cast<f64>(micros) / 1000; }

// Hashes the raw bytes of the key, so any padding in it counts. The seed keeps equal bytes of
// another pipeline type from giving the same id.
u64 IdOf(const PipelineConfig& config) {
  return XXH3_64bits_withSeed(&config, sizeof(config), static_cast<u64>(gfx::ShaderType::GX));
}

void TraceFontPipeline(const PipelineConfig& config) {
  constexpr u64 kFont = 0xF892D70D494F0487;  // Kelvane's letters
  if (IdOf(config) != kFont) return;
  const ShaderConfig& shader = config.shaderConfig;
  Log.report(OCHRE_LOG_INFO,
             "[kelvane-font-created-pipeline] hash={:016X} shader={:016X} stride={} pos={} uv={} "
             "cull={} colorwrite={} blend={}/{}/{}",
             kFont, XXH3_64bits(&shader, sizeof(shader)), shader.vtxSize,
             shader.attrs[GX_VA_POS].offset, shader.attrs[GX_VA_TEX0].offset, config.cullMode,
             config.colorUpdate, config.blendMode, config.blendFacSrc, config.blendFacDst);
}

void ReportSlow(const PipelineConfig& config, const CompileTimes& times) {
  const ShaderConfig& shader = config.shaderConfig;
  const u32 litChannels =
      shader.colorChannels[0].lightingEnabled + shader.colorChannels[1].lightingEnabled;
  Log.report(OCHRE_LOG_INFO,
             "[pipeline-compile] ms={:.1f} module_ms={:.1f} pipeline_ms={:.1f} new_module={} "
             "tev={} texgens={} ind={} chans={} "
             "fog={} blend={}/{}/{} depth={}/{}/{} dstalpha={} hash={:016X}",
             Millis(times.moduleMicros + times.pipelineMicros), Millis(times.moduleMicros),
             Millis(times.pipelineMicros), u32{times.newModule}, shader.numTevStages,
             shader.numTexGens, shader.numIndStages, litChannels, shader.fogType, config.blendMode,
             config.blendFacSrc, config.blendFacDst, u32{config.depthCompare}, config.depthFunc,
             u32{config.depthUpdate}, shader.dstAlpha, IdOf(config));
}

void ReportSummary() {
  const u64 count = sCompiledPipelines;
  // Both averages are per pipeline, also for modules: 600,000 module microseconds over 30
  // pipelines give 20.00 ms, however few of the modules were new.
  const f64 divisor = count == 0 ? 1 : static_cast<f64>(count);
  Log.report(OCHRE_LOG_INFO,
             "[pipeline-compile-summary] pipelines={} new_modules={} avg_module_ms={:.2f} "
             "avg_pipeline_ms={:.2f} max_ms={:.1f} "
             "slow_ge20ms={}",
             count, sNewModules.load(), Millis(sModuleMicros) / divisor,
             Millis(sPipelineMicros) / divisor, Millis(sMaxPipelineMicros), sSlowPipelines.load());
}

}  // namespace

void ReportCompile(const PipelineConfig& config, const CompileTimes& times) {
  if (traces_gx()) TraceFontPipeline(config);
  const u64 total = times.moduleMicros + times.pipelineMicros;
  ++sCompiledPipelines;
  sNewModules += times.newModule;
  sModuleMicros += times.moduleMicros;
  sPipelineMicros += times.pipelineMicros;
  // The maximum covers module and pipeline together. A failed exchange reloads `longest`: if
  // 15,000 is to replace 12,000 but another thread stores 18,000 first, the loop sees 18,000 and
  // ends.
  for (u64 longest = sMaxPipelineMicros;
       longest < total && !sMaxPipelineMicros.compare_exchange_weak(longest, total);) {
  }
  // At start-up everything is slow, and nobody waits for it.
  if (total >= kSlowMicros && !gfx::pipeline_prewarm_active() &&
      ++sSlowPipelines <= kMaxSlowReports)
    ReportSlow(config, times);

  const s64 now = std::chrono::duration_cast<std::chrono::seconds>(
                      std::chrono::steady_clock::now().time_since_epoch())
                      .count();
  // There is no timer, so a summary appears only when a pipeline is reported after the time is
  // due.
  s64 due = sNextReport;
  // Of several threads that read the same due time, one moves it on and prints; the others fail
  // the exchange. The strong form matters as there is no retry: a spurious failure would lose the
  // turn.
  if (now >= due && sNextReport.compare_exchange_strong(due, now + kSummarySeconds))
    ReportSummary();
}

}  // namespace ochre::gx
