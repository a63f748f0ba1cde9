#include "ochre/staging/gpu_objects.h"

#include <xxhash.h>

#include <cstdlib>
#include <cstring>
#include <unordered_map>
#include <utility>
#include <vector>

#include "ochre/core/render_target.h"
#include "ochre/device/device.h"
#include "ochre/staging/staging.h"
#include "ochre/state/shader_info.h"

namespace ochre::gfx {

wgpu::BindGroupLayout g_staticBindGroupLayout;
wgpu::BindGroupLayout g_uniformBindGroupLayout;
wgpu::BindGroup g_staticBindGroup;

namespace {

constexpr u32 kUnusedFrames = 60;
constexpr size_t kMostUniformGroups = 4096;

struct CachedBindGroup {
  wgpu::BindGroup group;
  u32 lastUse;
};
// Under the GPU mutex.
std::unordered_map<u64, CachedBindGroup> g_bindGroups;
std::unordered_map<u64, wgpu::Sampler> g_samplers;
Size g_drawnSize;  // of the frame before

// One group with a dynamic offset suits graphics cards. Software drivers copy the whole group
// whenever its offset changes, which took longer than all other work for a draw (0.1 ms): there,
// each offset gets a group of its own. Frames are alike, and so are their offsets.
struct UniformGroups {
  wgpu::BindGroup dynamic;                         // null: none, but
  std::unordered_map<u32, wgpu::BindGroup> fixed;  // by offset; encoding thread
};
UniformGroups g_uniformGroups;

// The switch lets a machine with a graphics card look for a fault that only others have.
bool EachUniformHasAGroup() {
  return webgpu::draws_in_software() ||
         std::getenv("OXBARROW_DIAGNOSTIC_UNIFORM_GROUPS") != nullptr;
}

// A cached object holds what its key names, so no other object can take the same address.
template <class T>
u64 AddressOf(const T& object) {
  return reinterpret_cast<u64>(object.Get());
}

u64 KeyOf(const wgpu::BindGroupDescriptor& descriptor) {
  thread_local std::vector<u64> words;
  words.assign(1, AddressOf(descriptor.layout));
  for (size_t i = 0; i < descriptor.entryCount; ++i) {
    const wgpu::BindGroupEntry& entry = descriptor.entries[i];
    for (const u64 word : {u64{entry.binding}, AddressOf(entry.buffer), entry.offset, entry.size,
                           AddressOf(entry.sampler), AddressOf(entry.textureView)}) {
      words.push_back(word);
    }
  }
  return XXH3_64bits(words.data(), words.size() * sizeof(u64));
}

u64 KeyOf(const wgpu::SamplerDescriptor& descriptor) {
  const f32 lod[] = {descriptor.lodMinClamp, descriptor.lodMaxClamp};
  u64 lodBits;
  std::memcpy(&lodBits, lod, sizeof(lodBits));
  const u64 words[] = {
      static_cast<u64>(descriptor.addressModeU) | static_cast<u64>(descriptor.addressModeV) << 32,
      static_cast<u64>(descriptor.addressModeW) | static_cast<u64>(descriptor.magFilter) << 32,
      static_cast<u64>(descriptor.minFilter) | static_cast<u64>(descriptor.mipmapFilter) << 32,
      static_cast<u64>(descriptor.compare) | u64{descriptor.maxAnisotropy} << 32, lodBits};
  return XXH3_64bits(words, sizeof(words));
}

wgpu::BindGroupLayout CreateLayout(const char* label,
                                   std::initializer_list<wgpu::BindGroupLayoutEntry> entries) {
  wgpu::BindGroupLayoutDescriptor descriptor;
  descriptor.label = label;
  descriptor.entryCount = entries.size();
  descriptor.entries = entries.begin();
  return webgpu::g_device.CreateBindGroupLayout(&descriptor);
}

wgpu::BindGroupLayoutEntry StorageEntry(u32 binding) {
  wgpu::BindGroupLayoutEntry entry;
  entry.binding = binding;
  entry.visibility = wgpu::ShaderStage::Vertex;
  entry.buffer.type = wgpu::BufferBindingType::ReadOnlyStorage;
  return entry;
}

wgpu::BindGroupEntry BufferEntry(u32 binding, const wgpu::Buffer& buffer,
                                 u64 size = wgpu::kWholeSize) {
  wgpu::BindGroupEntry entry;
  entry.binding = binding;
  entry.buffer = buffer;
  entry.size = size;
  return entry;
}

wgpu::BindGroup CreateGroup(const char* label, const wgpu::BindGroupLayout& layout,
                            std::initializer_list<wgpu::BindGroupEntry> entries) {
  wgpu::BindGroupDescriptor descriptor;
  descriptor.label = label;
  descriptor.layout = layout;
  descriptor.entryCount = entries.size();
  descriptor.entries = entries.begin();
  return webgpu::g_device.CreateBindGroup(&descriptor);
}

wgpu::BindGroup CreateUniformGroup(u32 offset) {
  wgpu::BindGroupEntry entry = BufferEntry(0, g_uniformBuffer, gx::kMaxUniformSize);
  entry.offset = offset;
  return CreateGroup("Uniform Bind Group", g_uniformBindGroupLayout, {entry});
}

}  // namespace

void create_shared_objects() {
  wgpu::BindGroupLayoutEntry uniform;
  uniform.binding = 0;
  uniform.visibility = wgpu::ShaderStage::Vertex | wgpu::ShaderStage::Fragment;
  uniform.buffer.type = wgpu::BufferBindingType::Uniform;
  uniform.buffer.hasDynamicOffset = !EachUniformHasAGroup();
  uniform.buffer.minBindingSize = 0;
  g_staticBindGroupLayout =
      CreateLayout("Static Bind Group Layout", {StorageEntry(0), StorageEntry(1)});
  g_uniformBindGroupLayout = CreateLayout("Uniform Bind Group Layout", {uniform});
  g_staticBindGroup =
      CreateGroup("Static Bind Group", g_staticBindGroupLayout,
                  {BufferEntry(0, g_vertexBuffer), BufferEntry(1, g_storageBuffer)});
  if (uniform.buffer.hasDynamicOffset) g_uniformGroups.dynamic = CreateUniformGroup(0);
}

void bind_uniform(const wgpu::RenderPassEncoder& pass, u32 offset) {
  if (g_uniformGroups.dynamic) {
    pass.SetBindGroup(1, g_uniformGroups.dynamic, 1, &offset);
    return;
  }
  auto& groups = g_uniformGroups.fixed;
  if (groups.size() >= kMostUniformGroups) groups.clear();
  wgpu::BindGroup& group = groups[offset];
  if (!group) group = CreateUniformGroup(offset);
  pass.SetBindGroup(1, group);
}

void destroy_shared_objects() {
  g_bindGroups.clear();
  g_samplers.clear();
  g_staticBindGroup = nullptr;
  g_uniformGroups = {};
  g_staticBindGroupLayout = nullptr;
  g_uniformBindGroupLayout = nullptr;
}

u64 bind_group_ref(const wgpu::BindGroupDescriptor& descriptor) {
  const u64 id = KeyOf(descriptor);
  CachedBindGroup& cached = g_bindGroups[id];
  if (!cached.group) cached.group = webgpu::g_device.CreateBindGroup(&descriptor);
  cached.lastUse = current_frame();
  return id;
}

wgpu::BindGroup find_bind_group(u64 id) {
  const auto found = g_bindGroups.find(id);
  if (found == g_bindGroups.end()) return nullptr;
  found->second.lastUse = current_frame();
  return found->second.group;
}

wgpu::Sampler sampler_ref(const wgpu::SamplerDescriptor& descriptor) {
  wgpu::Sampler& sampler = g_samplers[KeyOf(descriptor)];
  if (!sampler) sampler = webgpu::g_device.CreateSampler(&descriptor);
  return sampler;
}

void drop_unused_bind_groups() {
  // While the player drags the window's edge, every size leaves copies of the frame behind. Kept as
  // long as other textures, they took three times the memory.
  const Size size = get_frame_buffer_size();
  const bool resized = std::exchange(g_drawnSize, size) != size;
  const u32 frame = current_frame(), unusedFrames = resized ? 2 : kUnusedFrames;
  if (!resized && frame % kUnusedFrames != 0) return;
  std::erase_if(g_bindGroups,
                [=](const auto& entry) { return frame - entry.second.lastUse > unusedFrames; });
}

}  // namespace ochre::gfx
