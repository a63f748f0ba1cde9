// A pipeline configuration worth remembering for the next start.
#pragma once

#include "ochre/pipeline/pipeline_registry.h"
#include "ochre/texture/byte_buffer.h"

namespace ochre::gfx {

struct PipelineCacheWrite {
  ShaderType type;
  u64 hash;
  u32 configVersion;   // the first word of the configuration
  ByteBuffer config;   // empty: one that is remembered already was needed again
  u32 firstFrameUsed;  // earlier ones are compiled first
};

// Receives them on the requesting thread, without a lock held; null: nothing is remembered. Set
// while no frame runs.
extern void (*g_pipelineCacheSink)(PipelineCacheWrite write);

}  // namespace ochre::gfx
