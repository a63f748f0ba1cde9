// Logs pipelines that took long to compile, and a summary now and then. Any thread.
#pragma once

#include "ochre/state/pipeline_config.h"

namespace ochre::gx {

struct CompileTimes {
  u64 moduleMicros;
  u64 pipelineMicros;
  bool newModule;
};

void ReportCompile(const PipelineConfig& config, const CompileTimes& times);

}  // namespace ochre::gx
