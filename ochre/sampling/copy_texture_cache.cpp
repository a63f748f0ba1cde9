/*
 * Decides whether a texture bound by a draw can sample a framebuffer copy kept on the GPU, and
 * holds the memory of such copies within a budget. A lookup first needs a latest copy at the
 * address, then prefers a record of exactly the requested size and format, and falls back to the
 * latest copy if its format can be read that way. Each hit stamps the current frame into the
 * records that share the texture. The periodic sweep reads those stamps to find idle destinations,
 * and eviction removes a destination from both maps and from the pool together.
 */
#include "ochre/sampling/copy_texture_cache.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <set>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "ochre/core/log.h"
#include "ochre/core/render_target.h"
#include "ochre/sampling/texture_resolve.h"
#include "ochre/texture/copy_formats.h"
#include "ochre/texture/texture_object.h"

namespace ochre::gx {
namespace {

constexpr Module Log{"ochre::gx"};

using TextureSet = std::unordered_set<const gfx::TextureRef*>;

constexpr u64 kMiB = 1 << 20;
constexpr u64 kDefaultBudgetMiB = 512;
constexpr u32 kFramesPerSweep = 60;
constexpr u32 kFramesPerReport = 3600;
// A destination or a pooled spare has to pass this age before a sweep may drop it.
constexpr u32 kIdleFrames = 300;
constexpr u64 kPoolSpares = 8;

const void* DataOf(const GXTexObj_& object) { return reinterpret_cast<const void*>(object.data); }

// Logs each combination of copy shape and sampled shape once, and falls silent after 128 of them,
// so that a draw repeated every frame cannot flood the log.
void ReportMismatch(const CopyTextureRef& copy, const gfx::TextureShape& sampled) {
  constexpr size_t kReports = 128;
  using Sighting = std::tuple<u32, u32, u32, u32, u32, u32>;
  static std::set<Sighting>& reported = *new std::set<Sighting>;
  if (reported.size() >= kReports) return;
  if (!reported
           .emplace(copy.format, copy.width, copy.height, sampled.format, sampled.width,
                    sampled.height)
           .second) {
    return;
  }
  Log.report(OCHRE_LOG_WARNING,
             "[render-fidelity] texture at an EFB copy does not match it: copy format 0x{:x} "
             "{}x{}, sampled as "
             "0x{:x} {}x{}; reading guest RAM instead",
             copy.format, copy.width, copy.height, sampled.format, sampled.width, sampled.height);
}

// Returns 0 for a texture already in the set, so one set shared between calls counts every texture
// once. The size is an estimate of four bytes per texel whatever the format: 640x528 gives
// 1,351,680 bytes. Widening to u64 first keeps the product from overflowing 32 bits.
u64 AddBytes(const gfx::TexturePtr& texture, TextureSet& counted) {
  if (texture == nullptr || !counted.insert(texture.get()).second) return 0;
  return u64{texture->width} * texture->height * 4;
}

u64 BudgetMiB() {
  const char* text = std::getenv("OXBARROW_OCHRE_COPY_BUDGET_MB");
  u64 value = 0;
  if (text != nullptr) {
    const char* end = text + std::strlen(text);
    // The whole text must be a number: "1024" is taken, while "1024M" stops short of the end and
    // becomes 0. Zero and values outside 64 to 16384 then fall back to the default.
    if (std::from_chars(text, end, value).ptr != end) value = 0;
  }
  return value >= 64 && value <= 16384 ? value : kDefaultBudgetMiB;
}

// Calls visit(destination, record) for every record of either map.
template <class Visit>
void ForEachRecord(Visit visit) {
  // The same texture often stands in both maps, so a visitor that adds up sizes has to skip the
  // ones it has seen.
  for (const auto& [destination, record] : g_copyTextures.byAddress) visit(destination, record);
  for (const auto& [key, record] : g_copyTextures.byKey) visit(key.destination, record);
}

struct IdleDestination {
  const void* destination;
  u32 idleFrames;
  u64 bytes;
};

// Most idle first.
std::vector<IdleDestination> FindIdleDestinations() {
  struct Use {
    // Starts at the largest value so that the first record replaces it.
    u32 idleFrames = ~0u;
    u64 bytes = 0;
    TextureSet textures;
  };
  const u32 now = gfx::current_frame();
  std::unordered_map<const void*, Use> uses;
  ForEachRecord([&](const void* destination, const CopyTextureRef& record) {
    Use& use = uses[destination];
    // A destination is only as idle as its most recently used record. At frame 1000, one record
    // last used at 650 and another at 900 give min(350, 100) = 100, which keeps the destination.
    use.idleFrames =
        std::min(use.idleFrames, now - std::max(record.lastCopyFrame, record.sampledFrame));
    // The set belongs to this destination alone, so a texture held under two destinations counts
    // towards both.
    use.bytes += AddBytes(record.texture, use.textures);
  });
  std::vector<IdleDestination> idle;
  for (const auto& [destination, use] : uses) {
    if (use.idleFrames > kIdleFrames) idle.push_back({destination, use.idleFrames, use.bytes});
  }
  std::ranges::sort(idle, std::greater{}, &IdleDestination::idleFrames);
  return idle;
}

}  // namespace

CopyTextures& g_copyTextures = *new CopyTextures;  // never destroyed: the GPU library may be gone

bool copy_ref_matches_texobj(const CopyTextureRef& record, const GXTexObj_& object) {
  const gfx::TextureShape shape = gfx::shape_of(object);
  // The size has to match exactly; only the format has some leeway below.
  if (record.texture == nullptr || shape.width != record.width || shape.height != record.height)
    return false;
  if (shape.format == record.format) return true;
  const gfx::CopyFormat* copied = gfx::copy_format(record.format);
  // Bit n of sampledAs says that a copy of this format may be read as format n. The test against
  // 64 comes first because shifting by the full width of the type or more is undefined.
  return copied != nullptr && shape.format < 64 && (copied->sampledAs >> shape.format & 1) != 0;
}

// Both maps hold their own record of a copy, so marking only the one that was found would leave
// its twin looking unsampled and idle.
void mark_copy_texture_sampled(const void* destination, CopyTextureRef& record) {
  const auto mark = [&](CopyTextureRef& other) {
    // The twin may already hold a different texture, for which this draw says nothing. Marking the
    // same record twice does no harm.
    if (other.texture != record.texture) return;
    other.sampledFrame = gfx::current_frame();
    other.sampled = true;
  };
  mark(record);
  if (const auto latest = g_copyTextures.byAddress.find(destination);
      latest != g_copyTextures.byAddress.end()) {
    mark(latest->second);
  }
  if (const auto keyed =
          g_copyTextures.byKey.find({destination, record.width, record.height, record.format});
      keyed != g_copyTextures.byKey.end()) {
    mark(keyed->second);
  }
}

const CopyTextureRef* find_copy_texture_for_texobj(const GXTexObj_& object) {
  const void* data = DataOf(object);
  if (data == nullptr) return nullptr;
  const auto latest = g_copyTextures.byAddress.find(data);
  // Without a latest copy there is no match at all, even if a keyed record were left.
  if (latest == g_copyTextures.byAddress.end()) return nullptr;
  const gfx::TextureShape shape = gfx::shape_of(object);
  // The exact record goes first, so a copy of another shape made later at the same address does
  // not hide it.
  if (const auto exact = g_copyTextures.byKey.find({data, shape.width, shape.height, shape.format});
      exact != g_copyTextures.byKey.end() && exact->second.texture != nullptr) {
    mark_copy_texture_sampled(data, exact->second);
    // The pointer leads into the map: it stays valid when other records are inserted, but not once
    // this one is erased.
    return &exact->second;
  }
  if (copy_ref_matches_texobj(latest->second, object)) {
    mark_copy_texture_sampled(data, latest->second);
    return &latest->second;
  }
  if (latest->second.texture != nullptr) ReportMismatch(latest->second, shape);
  return nullptr;
}

void evict_copy_texture(const void* destination) {
  g_copyTextures.byAddress.erase(destination);
  // The destination is only part of the key, so this has to walk the whole map.
  std::erase_if(g_copyTextures.byKey,
                [&](const auto& item) { return item.first.destination == destination; });
  // Pool entries hold references too; left in place, they would keep the textures alive after the
  // records are gone.
  prune_copy_texture_pool(destination);
}

void clear_copy_texture_cache() {
  g_copyTextures.byAddress.clear();
  g_copyTextures.byKey.clear();
  prune_copy_texture_pool(nullptr);
  clear_texture_caches();
}

void enforce_copy_texture_budget() {
  // The environment is read at the first call only; later changes have no effect.
  static const u64 budget = BudgetMiB() * kMiB;
  static u32 lastSweep = 0, lastReport = 0;
  const u32 now = gfx::current_frame();
  if (now - lastSweep < kFramesPerSweep) return;
  lastSweep = now;

  // Spares go before anything is counted, so their bytes cannot cause an eviction.
  const u64 droppedSpares = prune_copy_texture_pool_spares(kPoolSpares, kIdleFrames);
  TextureSet counted;
  u64 live = 0;
  ForEachRecord([&](const void*, const CopyTextureRef& record) {
    live += AddBytes(record.texture, counted);
  });
  // The same set is passed on, so a pooled texture that a record also holds is not added twice.
  live += copy_texture_pool_bytes(counted);
  if (lastReport == 0 || now - lastReport >= kFramesPerReport) {
    lastReport = now;
    Log.report(OCHRE_LOG_INFO,
               "[copy-budget] {} MiB in {} copy destinations ({} keyed copies), budget {} MiB; all "
               "live textures: {} "
               "({} MiB)",
               live / kMiB, g_copyTextures.byAddress.size(), g_copyTextures.byKey.size(),
               budget / kMiB, gfx::g_liveTextureCount.load(), gfx::g_liveTextureBytes / kMiB);
  }
  if (live <= budget) return;

  // Some room below the budget, or the next copies would bring the sweep back at once.
  const u64 target = budget / 4 * 3;
  // With a budget of 512 MiB, eviction goes on until 384 MiB remain or the idle destinations run
  // out. Destinations in recent use stay, even if the total then remains over the budget.
  u64 remaining = live, evicted = 0;
  u32 youngest = 0;
  for (const IdleDestination& idle : FindIdleDestinations()) {
    if (remaining <= target) break;
    evict_copy_texture(idle.destination);
    // Clamped, since textures shared between destinations may be subtracted more than once and the
    // unsigned value would wrap.
    remaining -= std::min(remaining, idle.bytes);
    // The list runs from most to least idle, so the last one evicted is the youngest.
    youngest = idle.idleFrames;
    ++evicted;
  }
  Log.report(OCHRE_LOG_INFO,
             "[copy-budget] {} MiB of EFB copy textures over the {} MiB budget: evicted {} idle "
             "destinations (youngest "
             "idle {} s), dropped {} pool spares, {} MiB remain",
             live / kMiB, budget / kMiB, evicted, youngest / 60, droppedSpares, remaining / kMiB);
}

}  // namespace ochre::gx
