// The members of a draw's uniform block, in order.
//
// The size of the block, its declaration in the shader and the bytes written for a draw all come
// from this one list: a member that moved in only one of them would shift everything behind it.
#pragma once

#include <span>
#include <string>

#include "ochre/state/pipeline_config.h"
#include "ochre/state/shader_info.h"

namespace ochre::gx {

enum class UniformMember : u8 {
  Header,  // vertex start, matrix, viewport sizes, array starts; declared by the module frame
  LineBlock,
  Projection,
  PosMatrices,
  NrmMatrices,
  TevRegister,  // index: 0 PREV, 1-3 REG0-2
  Lights,
  LightMasks,
  ChannelColor,  // index: ChannelColorIndex
  StageKonst,    // index: stage
  PostMatrices,
  Fog,
  IndMatrices,
  TexCoordScale,  // index: coordinate
  TexSizeBias,    // index: texture map
  DstAlpha,
};

constexpr u32 kUniformHeaderSize = 80;
constexpr u32 kPostMatrixCount = 20;

// The register colours of a channel, in the order of the block: entry = channel * 4 + part * 2 +
// material.
struct ChannelColorIndex {
  u32 channel;    // 0 or 1
  bool alpha;     // of the channel's alpha part
  bool material;  // else ambient
};
constexpr ChannelColorIndex SplitChannelColor(u32 index) {
  return {index / 4, (index & 2) != 0, (index & 1) != 0};
}

// `channels`: COLOR0, COLOR1, ALPHA0, ALPHA1, from the key or from the live state (both say the
// same). Calls visit(UniformMember, u32 index) for every member that the block has.
template <class Visit>
constexpr void VisitUniformMembers(const ShaderInfo& info,
                                   std::span<const ColorChannelConfig, 4> channels, Visit&& visit) {
  const auto visitBits = [&](u64 bits, u32 count, UniformMember member) {
    for (u32 i = 0; i < count; ++i) {
      if (bits >> i & 1) visit(member, i);
    }
  };
  visit(UniformMember::Header, 0);
  if (PrimitiveClass(info) != 0) visit(UniformMember::LineBlock, 0);
  visit(UniformMember::Projection, 0);
  visit(UniformMember::PosMatrices, 0);
  visit(UniformMember::NrmMatrices, 0);
  visitBits(info.tevRegsReadColor | info.tevRegsReadAlpha, 4, UniformMember::TevRegister);
  if (info.flags & kInfoLighting) {
    visit(UniformMember::Lights, 0);
    visit(UniformMember::LightMasks, 0);
  }
  for (u32 i = 0; i < 8; ++i) {
    const ChannelColorIndex color = SplitChannelColor(i);
    if ((info.colorChannelsUsed >> color.channel & 1) == 0) continue;
    const ColorChannelConfig& channel = channels[color.channel + (color.alpha ? 2 : 0)];
    const bool fromRegister = color.material
                                  ? channel.matSrc == GX_SRC_REG
                                  : channel.lightingEnabled && channel.ambSrc == GX_SRC_REG;
    if (fromRegister) visit(UniformMember::ChannelColor, i);
  }
  visitBits(info.konstStages, 16, UniformMember::StageKonst);
  if (info.ptTexMtxsUsed != 0) visit(UniformMember::PostMatrices, 0);
  if (info.flags & kInfoFog) visit(UniformMember::Fog, 0);
  if (info.indTexMtxsUsed != 0) visit(UniformMember::IndMatrices, 0);
  visitBits(info.texCoordsUsed, 8, UniformMember::TexCoordScale);
  visitBits(info.texMapsUsed, 8, UniformMember::TexSizeBias);
  if (info.flags & kInfoDstAlpha) visit(UniformMember::DstAlpha, 0);
}

constexpr u32 UniformMemberSize(UniformMember member, const ShaderInfo& info) {
  constexpr u32 kMatrix3x4 = 48;
  switch (member) {
    case UniformMember::Header: return kUniformHeaderSize;
    case UniformMember::Projection: return 64;
    case UniformMember::PosMatrices: return kMatrix3x4 * info.posMtxCount;
    case UniformMember::NrmMatrices: return kMatrix3x4 * info.nrmMtxCount;
    case UniformMember::Lights: return 8 * 80;
    case UniformMember::PostMatrices: return kMatrix3x4 * kPostMatrixCount;
    case UniformMember::Fog:
    case UniformMember::IndMatrices: return 96;
    default: return 16;  // one vector, or four words
  }
}

constexpr u32 UniformBlockSize(const ShaderInfo& info,
                               std::span<const ColorChannelConfig, 4> channels) {
  u32 size = 0;
  VisitUniformMembers(info, channels,
                      [&](UniformMember member, u32) { size += UniformMemberSize(member, info); });
  return size;
}

// A shader that needs everything at once.
constexpr u32 kLargestUniformBlock = [] {
  ShaderInfo info;
  info.flags = kInfoFog | kInfoLighting | kInfoDstAlpha | 1 << 3;
  info.posMtxCount = 20;
  info.nrmMtxCount = 10;
  for (u64* used :
       {&info.tevRegsReadColor, &info.colorChannelsUsed, &info.konstStages, &info.ptTexMtxsUsed,
        &info.indTexMtxsUsed, &info.texCoordsUsed, &info.texMapsUsed}) {
    *used = ~u64{0};
  }
  std::array<ColorChannelConfig, 4> channels;
  for (ColorChannelConfig& channel : channels) channel.lightingEnabled = true;
  return UniformBlockSize(info, channels);
}();
static_assert(kLargestUniformBlock <= kMaxUniformSize && kMaxUniformSize % 256 == 0);

// The WGSL members of `struct Uniform` behind its fixed header.
std::string DeclareUniformMembers(const ShaderInfo& info, const ShaderConfig& config);

}  // namespace ochre::gx
