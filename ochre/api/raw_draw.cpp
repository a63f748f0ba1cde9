// Draws and questions that go past the stream's buffer, in order with everything written to it.
#include "gx/gx_control.h"
#include "ochre/api/register_shadow.h"
#include "ochre/core/gpu_mutex.h"
#include "ochre/core/log.h"
#include "ochre/pass/batch.h"
#include "ochre/staging/staging.h"
#include "ochre/state/gx_state.h"
#include "ochre/state/pipeline_config.h"
#include "ochre/state/shader_info.h"
#include "ochre/stream/bp_decoder.h"
#include "ochre/stream/decode_step.h"
#include "ochre/stream/decoder.h"
#include "ochre/stream/draw_recorder.h"
#include "ochre/stream/draw_traces.h"
#include "ochre/stream/index_template.h"
#include "ochre/stream/stream_control.h"
#include "ochre/stream/stream_writer.h"

namespace ochre::gx::fifo {
namespace {

constexpr Module Log{"ochre::gx::fifo"};

// If another thread decodes, its state may lag behind this one, so the caller has to queue its
// command instead of acting directly.
bool MustWriteStream() { return async_enabled() && !on_decoder_thread(); }

// The shadow and its stream belong to the producer.
void PublishShadow() {
  if (!on_decoder_thread() && g_shadow.dirtyFlags != 0) write_dirty_state();
}

// The lock covers a single attempt and is released on return, so submit_raw_draw does not hold it
// while it splits the batch.
bool TryRecord(GXPrimitive primitive, GXVtxFmt format, const u8* vertices, u16 count) {
  const RendererLock lock(renderer_gpu_mutex());
  return record_draw(primitive, format, vertices, count, false);
}

}  // namespace

// True means that the draw was queued, recorded or had nothing to show; false means that the
// arguments were refused. Pending register changes are written first, so the draw sees the state
// set before it.
bool submit_raw_draw(GXPrimitive primitive, GXVtxFmt format, const u8* vertices, u16 count,
                     u32 size) {
  if (size == 0 || count == 0 || vertices == nullptr) return false;
  PublishShadow();
  if (MustWriteStream()) {
    if (is_degenerate(primitive, count)) return true;
    // The primitive and the format share the command byte: GX_TRIANGLES, 0x90, with format 1 gives
    // 0x91. The count and the raw vertices follow, as for a draw in the stream.
    write_u8(u8(u32{primitive} | u32{format}));
    write_u16(count);
    write_data(vertices, size);
    commit();
    return true;
  }
  drain();
  // The stride comes from the decoder's state, which is current only after the drain above. Three
  // vertices of 16 bytes must come with a size of 48.
  const u32 vertexSize = current_vertex_size(format);
  if (size != count * vertexSize) {
    // The limit is static, so it counts over all calls and a draw repeated every frame cannot
    // flood the log.
    static ReportLimit limit(64);
    if (limit.Allows()) {
      Log.report(
          OCHRE_LOG_WARNING,
          "raw draw vertex-size mismatch prim={} fmt={} count={} cached_stride={} expected={} "
          "supplied={}",
          u32{primitive}, u32{format}, count, vertexSize, count * vertexSize, size);
    }
    return false;
  }
  if (is_degenerate(primitive, count)) return true;
  trace_raw_draw({primitive, format, vertices, count, size});
  if (TryRecord(primitive, format, vertices, count)) return true;
  // A failed first attempt is taken as a lack of staging space. Splitting the batch makes room for
  // one more try; a draw that still does not fit raises the error.
  gfx::split_staging_batch();
  if (TryRecord(primitive, format, vertices, count)) return true;
  throw gfx::StagingCapacityError("Raw draw does not fit after capacity submission");
}

}  // namespace ochre::gx::fifo

using namespace ochre;
using namespace ochre::gx;

// The mask has one bit for each texture map that the current shader uses, directly or through an
// indirect stage. It is worked out from decoded state, so even a producer with an asynchronous
// decoder has to wait here.
u32 GXRawDrawTextureMask(GXVtxFmt format) {
  fifo::PublishShadow();
  if (fifo::MustWriteStream()) {
    static fifo::ReportLimit limit(4);
    if (limit.Allows()) {
      fifo::Log.report(
          OCHRE_LOG_WARNING,
          "GXRawDrawTextureMask on the producer with the asynchronous decoder: syncing");
    }
  }
  fifo::drain();
  const RendererLock lock(renderer_gpu_mutex());
  PipelineConfig config;
  // The caller names no primitive, so triangles stand in; the result is read from the shader part
  // of the configuration alone.
  populate_pipeline_config(config, GX_TRIANGLES, format);
  const ShaderInfo info = build_shader_info(config.shaderConfig);
  return u32(info.texMapsUsed | info.indTexMaps);
}

// Only the low 8 bits of the address and 24 of the value survive. g_shadow is not updated here, so
// a later setter for the same register sends the shadow's own bits again. Dirty registers are not
// written first either.
void GXApplyBPReg(u32 address, u32 value) {
  const u32 word = address << 24 | (value & 0xFFFFFF);
  if (fifo::MustWriteStream()) {
    fifo::write_bp(word);
    fifo::commit();
    return;
  }
  fifo::drain();
  const RendererLock lock(renderer_gpu_mutex());
  fifo::handle_bp(word);
}
