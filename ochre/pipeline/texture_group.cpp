/*
 * Turns the textures and samplers bound for a draw into one WebGPU bind group and reuses that
 * group within the frame. CreateTextureGroupObjects must run first, since its layout and
 * placeholders go into the groups. build_bind_groups condenses the bound maps into a GroupKey,
 * looks it up by hash in sMemo and calls CreateGroup only on a miss. Keys rest on the addresses of
 * texture views, so a hit also needs the same frame number.
 */
#include "ochre/pipeline/texture_group.h"

#include <xxhash.h>

#include <array>
#include <cstring>
#include <type_traits>

#include "ochre/core/producer_profile.h"
#include "ochre/core/render_target.h"
#include "ochre/device/device.h"
#include "ochre/pipeline/gx_pipeline.h"
#include "ochre/sampling/texture_bind.h"
#include "ochre/staging/gpu_objects.h"
#include "ochre/state/gx_state.h"

namespace ochre::gx {

wgpu::BindGroup g_emptyTextureBindGroup;

namespace {

// A texture and a sampler for each of the 8 maps: 16.
constexpr u32 kBindingCount = 2 * kTexMapCount;

wgpu::BindGroupLayout sTextureBindGroupLayout;
wgpu::Sampler sEmptySampler;
wgpu::TextureView sEmptyTextureView;

wgpu::BindGroupLayout CreateLayout() {
  std::array<wgpu::BindGroupLayoutEntry, kBindingCount> entries;
  for (u32 i = 0; i < kBindingCount; ++i) {
    entries[i].binding = i;
    entries[i].visibility = wgpu::ShaderStage::Fragment;
    if (i % 2 == 0) {
      entries[i].texture.sampleType = wgpu::TextureSampleType::Float;
      entries[i].texture.viewDimension = wgpu::TextureViewDimension::e2D;
    } else {
      entries[i].sampler.type = wgpu::SamplerBindingType::Filtering;
    }
  }
  wgpu::BindGroupLayoutDescriptor descriptor;
  descriptor.label = "GX Texture Bind Group Layout";
  descriptor.entryCount = entries.size();
  descriptor.entries = entries.data();
  return webgpu::g_device.CreateBindGroupLayout(&descriptor);
}

wgpu::TextureView CreateEmptyTexture() {
  wgpu::TextureDescriptor descriptor;
  descriptor.label = "Empty texture";
  descriptor.size = {1, 1, 1};
  descriptor.format = wgpu::TextureFormat::RGBA8Unorm;
  descriptor.usage = wgpu::TextureUsage::TextureBinding;
  return webgpu::g_device.CreateTexture(&descriptor).CreateView();
}

using Entries = std::array<wgpu::BindGroupEntry, kBindingCount>;

// WebGPU wants an entry for each binding of the layout, whether the shader samples it or not, so
// the slots of idle maps hold the placeholders.
Entries EmptyEntries() {
  Entries entries;
  for (u32 i = 0; i < kBindingCount; ++i) {
    entries[i].binding = i;
    if (i % 2 == 0) {
      entries[i].textureView = sEmptyTextureView;
    } else {
      entries[i].sampler = sEmptySampler;
    }
  }
  return entries;
}

// The result only points to `entries` and `label`; both must outlive its use, so pass no temporary
// array.
wgpu::BindGroupDescriptor Descriptor(const char* label, const Entries& entries) {
  wgpu::BindGroupDescriptor descriptor;
  descriptor.label = label;
  descriptor.layout = sTextureBindGroupLayout;
  descriptor.entryCount = entries.size();
  descriptor.entries = entries.data();
  return descriptor;
}

// All that decides a bind group, cheap to collect and to compare.
struct GroupKey {
  u64 maps = 0;
  u64 indirectMaps = 0;
  std::array<u64, kTexMapCount> views{};
  std::array<u32, kTexMapCount> mode0{};
  std::array<u32, kTexMapCount> mode1{};
  std::array<u32, kTexMapCount> mips{};
};
// Keys are hashed and compared as raw bytes, where padding could make equal keys differ. With 8
// maps: 2 * 8 + 8 * 8 + 3 * 8 * 4 = 176.
static_assert(sizeof(GroupKey) == 176 && std::has_unique_object_representations_v<GroupKey>);

GroupKey MakeKey(const ShaderInfo& info) {
  GroupKey key{info.texMapsUsed, info.indTexMaps, {}, {}, {}, {}};
  for (u32 map = 0; map < kTexMapCount; ++map) {
    const gfx::TextureBind& bind = gfx::g_boundTextures[map];
    // A map that the shader ignores or that has no texture stays zero, so a leftover binding there
    // cannot split otherwise equal draws into separate groups.
    if (((key.maps | key.indirectMaps) >> map & 1) == 0 || !bind.texture) continue;
    key.views[map] = reinterpret_cast<u64>(bind.texture->view.Get());
    key.mode0[map] = bind.texObj.mode0;
    key.mode1[map] = bind.texObj.mode1;
    // Three facts in one word: 5 mip levels with arbitrary mips and no replacement give 5 << 8 | 2
    // = 1282.
    key.mips[map] = bind.texture->mipCount << 8 | u32{bind.texture->hasArbitraryMips} << 1 |
                    u32{bind.texture->isReplacement};
  }
  return key;
}

// Takes the views and modes from g_boundTextures again, not from the key, so the bindings must not
// change between MakeKey and this call.
wgpu::BindGroup CreateGroup(const GroupKey& key) {
  Entries entries = EmptyEntries();
  for (u32 map = 0; map < kTexMapCount; ++map) {
    if (key.views[map] == 0) continue;
    const gfx::TextureBind& bind = gfx::g_boundTextures[map];
    entries[2 * map].textureView = bind.texture->view;
    entries[2 * map + 1].sampler = gfx::sampler_ref(bind.get_descriptor());
  }
  return gfx::find_bind_group(gfx::bind_group_ref(Descriptor("GX Texture Bind Group", entries)));
}

struct Memo {
  bool valid = false;
  u32 frame = 0;
  u64 hash = 0;
  GroupKey key;
  wgpu::BindGroup group;
};
// Direct-mapped. An entry counts for its frame only: later its textures may be gone and their
// addresses reused.
std::array<Memo, 1024> sMemo;
u32 sLastCleanup = 0;

// Old entries would keep the textures of their frames alive.
void ForgetOldGroups(u32 frame) {
  // An unsigned difference, so it holds when the counter wraps. After a cleanup in frame 8 the
  // next comes in frame 12 at the earliest and drops what frames 8 to 11 left.
  if (frame - sLastCleanup < 4) return;
  sLastCleanup = frame;
  for (Memo& memo : sMemo) {
    if (memo.valid && memo.frame != frame) memo = {};
  }
}

}  // namespace

void CreateTextureGroupObjects() {
  sTextureBindGroupLayout = CreateLayout();
  wgpu::SamplerDescriptor sampler;
  sampler.label = "Empty sampler";
  sEmptySampler = gfx::sampler_ref(sampler);
  sEmptyTextureView = CreateEmptyTexture();
  const Entries entries = EmptyEntries();
  const wgpu::BindGroupDescriptor descriptor = Descriptor("GX Empty Texture Bind Group", entries);
  g_emptyTextureBindGroup = webgpu::g_device.CreateBindGroup(&descriptor);
}

// The key says nothing of the layout, so a group left in the memo could be returned after a
// recreation in the same frame.
void DestroyTextureGroupObjects() {
  sMemo = {};
  g_emptyTextureBindGroup = nullptr;
  sEmptyTextureView = nullptr;
  sEmptySampler = nullptr;
  sTextureBindGroupLayout = nullptr;
}

const wgpu::BindGroupLayout& TextureGroupLayout() { return sTextureBindGroupLayout; }

wgpu::BindGroup build_bind_groups(const ShaderInfo& info) {
  const producer_profile::Scope scope(producer_profile::Stage::BindGroups);
  // A null group, not g_emptyTextureBindGroup, when the shader samples no map.
  if ((info.texMapsUsed | info.indTexMaps) == 0) return {};
  const GroupKey key = MakeKey(info);
  const u64 hash = XXH3_64bits(&key, sizeof(key));
  const u32 frame = gfx::current_frame();
  ForgetOldGroups(frame);
  Memo& memo = sMemo[hash % sMemo.size()];
  // The hash picks the slot and rejects cheaply; the bytes decide, as two keys may share a hash. A
  // miss overwrites the slot, whatever was in it.
  if (!memo.valid || memo.frame != frame || memo.hash != hash ||
      std::memcmp(&memo.key, &key, sizeof(key)) != 0) {
    memo = {true, frame, hash, key, CreateGroup(key)};
  }
  return memo.group;
}

}  // namespace ochre::gx
