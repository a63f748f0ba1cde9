#include "ochre/pipeline/shader_modules.h"

#include <absl/container/node_hash_map.h>

#include <condition_variable>
#include <memory>
#include <mutex>

#include "ochre/pipeline/gx_pipeline.h"
#include "ochre/shader/build_shader.h"

namespace ochre::gx {
namespace {

struct Entry {
  std::condition_variable built;
  wgpu::ShaderModule module;  // under sShaderModuleCacheMutex, like the flag
  bool building = true;
};

struct KeyHash {
  size_t operator()(const ShaderConfig& config) const { return shader_hash(config); }
};

// Compiled pipelines need their module no more, and it is a third of what they take. New ones share
// mostly with those made shortly before.
constexpr size_t kMostKept = 64;

using Cache = absl::node_hash_map<ShaderConfig, std::shared_ptr<Entry>, KeyHash>;
std::mutex sShaderModuleCacheMutex;
Cache sShaderModuleCache;

}  // namespace

SharedModule find_shader_module(const ShaderConfig& config) {
  Cache old;  // goes after the lock
  std::unique_lock lock(sShaderModuleCacheMutex);
  if (sShaderModuleCache.size() >= kMostKept && !sShaderModuleCache.contains(config))
    old.swap(sShaderModuleCache);
  const auto [position, added] = sShaderModuleCache.try_emplace(config);
  if (added) position->second = std::make_shared<Entry>();
  const std::shared_ptr<Entry> entry = position->second;  // survives a cleared cache
  if (!added) {
    entry->built.wait(lock, [&entry] { return !entry->building; });
    return {entry->module, false};
  }

  lock.unlock();
  wgpu::ShaderModule module = build_shader(config);
  lock.lock();
  entry->module = module;
  entry->building = false;
  entry->built.notify_all();
  return {std::move(module), true};
}

void clear_shader_module_cache() {
  const std::lock_guard lock(sShaderModuleCacheMutex);
  sShaderModuleCache.clear();
}

}  // namespace ochre::gx
