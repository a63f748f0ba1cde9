// Brings stored pipeline keys of older versions into today's form.
#pragma once

#include <optional>
#include <span>

#include "ochre/state/pipeline_config.h"

namespace ochre::gx {

// Versions that can still be read. Each has a size of its own or shares today's.
inline constexpr u32 kMigratedVersions[] = {19, 20, 21};

// Nothing when the bytes are no valid key of that version.
std::optional<PipelineConfig> migrate_pipeline_config(u32 version, std::span<const u8> bytes);

}  // namespace ochre::gx
