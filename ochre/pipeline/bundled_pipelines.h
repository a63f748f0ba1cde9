// The pipelines that came with the program: `initial_pipeline_cache.db` beside it, in the form of
// pipeline_cache_file.h. With it even a first start can be prepared.
#pragma once

#include <vector>

#include "ochre/pipeline/pipeline_cache_write.h"

namespace ochre::gfx {

// As they stand there. Empty without such a file, which is logged, as is what is wrong with it.
std::vector<PipelineCacheWrite> read_bundled_pipelines();

}  // namespace ochre::gfx
