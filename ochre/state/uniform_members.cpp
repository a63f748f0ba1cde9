/*
 * Writes the WGSL declarations for the members of a shader's uniform block. VisitUniformMembers
 * chooses the members and their order, and each visit appends the text for one of them, so the
 * order of the visits is the layout that the shader sees. The matrix array lengths come from the
 * ShaderInfo counts, which ties the text to the lists built for the same key.
 */
#include "ochre/state/uniform_members.h"

#include <fmt/format.h>

namespace ochre::gx {
namespace {

std::string Declaration(UniformMember member, u32 index, const ShaderInfo& info) {
  switch (member) {
    case UniformMember::Header: return {};
    case UniformMember::LineBlock:
      return "\n    line_width: f32,\n    line_aspect_y: f32,\n    line_tex_offset: f32,\n    "
             "line_texcoord_mask: u32,";
    case UniformMember::Projection: return "\n    proj: mat4x4f,";
    case UniformMember::PosMatrices:
      return fmt::format("\n    postex_mtx: array<mat3x4f, {}>,", info.posMtxCount);
    case UniformMember::NrmMatrices:
      return fmt::format("\n    nrm_mtx: array<mat3x4f, {}>,", info.nrmMtxCount);
    case UniformMember::TevRegister:
      // Register 0 is PREV, so the numbered names lag by one: index 3 becomes tevreg2.
      return index == 0 ? "\n    tevprev: vec4f,"
                        : fmt::format("\n    tevreg{}: vec4f,", index - 1);
    case UniformMember::Lights: return "\n    lights: array<Light, 8>,";
    case UniformMember::LightMasks:
      return "\n    lightState0: u32,\n    lightState1: u32,\n    lightState0a: u32,\n    "
             "lightState1a: u32,";
    case UniformMember::ChannelColor: {
      const ChannelColorIndex color = SplitChannelColor(index);
      // For example, the material colour of channel 1's alpha half is named cc1a_mat.
      return fmt::format("\n    cc{}{}_{}: vec4f,", color.channel, color.alpha ? "a" : "",
                         color.material ? "mat" : "amb");
    }
    case UniformMember::StageKonst: return fmt::format("\n    konst{}: vec4f,", index);
    case UniformMember::PostMatrices:
      return fmt::format("\n    postmtx: array<mat3x4f, {}>,", kPostMatrixCount);
    case UniformMember::Fog: return "\n    fog: Fog,";
    case UniformMember::IndMatrices: return "\n    ind_mtx: array<vec4i, 6>,";
    case UniformMember::TexCoordScale: return fmt::format("\n    texcoord{}_scale: vec4f,", index);
    case UniformMember::TexSizeBias: return fmt::format("\n    tex{}_size_bias: vec4f,", index);
    case UniformMember::DstAlpha: return "\n    dst_alpha: vec4f,";
  }
  // Reached only by a value that is no enumerator. The switch has no default, so compilers can
  // warn when a new member lacks its case.
  return {};
}

}  // namespace

std::string DeclareUniformMembers(const ShaderInfo& info, const ShaderConfig& config) {
  std::string text;
  VisitUniformMembers(
      info, std::span<const ColorChannelConfig, 4>(config.colorChannels),
      [&](UniformMember member, u32 index) { text += Declaration(member, index, info); });
  return text;
}

}  // namespace ochre::gx
