/*
 * Turns the stored bytes of an older key into a configuration of today's version, or into nothing.
 * migrate_pipeline_config checks the size and the version word, CopyKey lays the bytes out in the
 * present struct, and values that no longer belong in the key are flattened. Old keys that
 * differed only there come out identical, and MigrateVersion can merge them.
 */
#include "ochre/pipeline/pipeline_migration.h"

#include <cstring>

namespace ochre::gx {
namespace {

constexpr size_t kShaderAlphaOffset =
    offsetof(PipelineConfig, shaderConfig) + offsetof(ShaderConfig, dstAlpha);
constexpr u32 kFirstWithShaderAlpha = 20;

bool BlendsWithAlpha(const PipelineConfig& config) {
  const auto usesAlpha = [](u32 factor) {
    return factor == GX_BL_SRCALPHA || factor == GX_BL_INVSRCALPHA;
  };
  return config.colorUpdate && config.blendMode == GX_BM_BLEND &&
         (usesAlpha(config.blendFacSrc) || usesAlpha(config.blendFacDst));
}

// Version 19 had no word for the shader's share of the destination alpha.
PipelineConfig CopyKey(u32 version, std::span<const u8> bytes) {
  PipelineConfig config;
  u8* const target = reinterpret_cast<u8*>(&config);
  if (version >= kFirstWithShaderAlpha) {
    std::memcpy(target, bytes.data(), sizeof(config));
    return config;
  }
  std::memcpy(target, bytes.data(), kShaderAlphaOffset);
  // Everything behind the missing word moves up by its four bytes: with the word at offset 100,
  // old byte 100 lands at 104.
  std::memcpy(target + kShaderAlphaOffset + 4, bytes.data() + kShaderAlphaOffset,
              bytes.size() - kShaderAlphaOffset);
  return config;
}

}  // namespace

std::optional<PipelineConfig> migrate_pipeline_config(u32 version, std::span<const u8> bytes) {
  const size_t size = sizeof(PipelineConfig) - (version < kFirstWithShaderAlpha ? 4 : 0);
  u32 stored = 0;
  if (bytes.size() != size) return std::nullopt;
  std::memcpy(&stored, bytes.data(), sizeof(stored));
  if (stored != version) return std::nullopt;

  PipelineConfig config = CopyKey(version, bytes);
  config.version = kPipelineConfigVersion;
  // Today the uniform block holds the constants, and the draw holds the alpha's value.
  for (TevStage& stage : config.shaderConfig.tevStages)
    stage.kcSel = stage.kaSel = kKonstFromUniform;
  if (!valid_pipeline_config(config)) return std::nullopt;

  s32& shaderAlpha = config.shaderConfig.dstAlpha;
  // What still counts is whether the field is -1, not its value: 64 and 128 both become 0.
  if (config.dstAlpha != -1) {
    config.dstAlpha = 0;
    if (version < kFirstWithShaderAlpha) shaderAlpha = BlendsWithAlpha(config) ? -1 : 0;
  }
  if (shaderAlpha != -1) shaderAlpha = 0;
  return config;
}

}  // namespace ochre::gx
