// Remembers which pipelines the game needed, so that the next start compiles them before they are
// asked for, in the order of their first use.
//
// The keys lie in `pipeline_cache.db` in the pipeline cache folder. `initial_pipeline_cache.db`
// beside the program, when there is one, is merged into it, so that even a first start can be
// prepared. One thread owns the file: it queues what is stored with the registry, then writes what
// is new. Without a usable file the game runs the same, only with colder starts.
#pragma once

namespace ochre::gfx {

void start_pipeline_database();  // after initialize_pipeline_cache
void stop_pipeline_database();   // before shutdown_pipeline_cache; writes what has compiled

}  // namespace ochre::gfx
