/*
 * For each texture map that a shader uses, copies the loaded texture object into g_boundTextures
 * and finds the GPU texture for it. Resolve prefers a framebuffer copy; otherwise the texels come
 * from memory, through a palette if the format needs one. FindOrMake then asks a snapshot cache,
 * and on a miss decodes a private copy of the bytes and stores both together. All of this shares
 * one Caches object. Invalidation drops nothing from it: every lookup is given the current bytes
 * and generation, so it is enough to make the next draw resolve again.
 */
#include "ochre/sampling/texture_resolve.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "ochre/core/config.h"
#include "ochre/core/log.h"
#include "ochre/core/producer_profile.h"
#include "ochre/core/render_target.h"
#include "ochre/replacement/texture_replacement.h"
#include "ochre/sampling/copy_texture_cache.h"
#include "ochre/sampling/palette_cache.h"
#include "ochre/sampling/snapshot_cache.h"
#include "ochre/sampling/texture_bind.h"
#include "ochre/state/gx_state.h"
#include "ochre/texture/texture_decode.h"
#include "ochre/texture/texture_factory.h"
#include "ochre/upscale/texture_upscale.h"
#include "platform/environment.h"

namespace ochre::gx {
namespace {

using gfx::ArrayRef;
using gfx::RawTextureSnapshotCache;
using gfx::TexturePtr;
using gfx::TextureShape;

constexpr Module Log{"ochre::gx"};

constexpr u64 kMiB = 1 << 20;

// Plain textures and palette textures have separate budgets, so that many palette variants of one
// picture cannot push out the plain ones.
struct Caches {
  RawTextureSnapshotCache snapshots{
      {.sourceBytes = 64 * kMiB, .entries = 2048, .keepVariants = false}};
  RawTextureSnapshotCache palettes{
      {.sourceBytes = 32 * kMiB, .entries = 4096, .keepVariants = true}};
  gfx::PaletteCache convertedCopies;
  u64 paletteDigests = 0;  // computed so far
  // Set by each map that is resolved and cleared by invalidate_static_texture_cache, which does
  // nothing while it is false.
  bool sampledSinceInvalidation = false;
};

// Never destroyed: the GPU library may be gone when the process ends.
Caches& TextureCaches() {
  static Caches& caches = *new Caches;
  return caches;
}

// Unknown has several causes: no hook is installed, the range is empty, or the hook itself cannot
// vouch for the range. SourceOf and PaletteSlotOf tell them apart by asking again for a single
// byte.
u64 GenerationOf(const void* data, u64 size) {
  if (g_guestWriteGenerationHook == nullptr || size == 0) return gfx::kUnknownGeneration;
  return g_guestWriteGenerationHook(data, size);
}

// The host knows writes to guest memory only.
bool IsGuestMemory(const void* data) { return GenerationOf(data, 1) != gfx::kUnknownGeneration; }

// The texels in memory and when they were last written.
struct Source {
  ArrayRef<u8> bytes;
  u64 generation;
  const gfx::Palette* palette = nullptr;  // that texture packs know them by, too
};

// A register may ask for more levels than the memory behind the texture holds: `shape` loses them.
// Nothing is left when not even the first one is there.
Source SourceOf(const GXTexObj_& object, TextureShape& shape) {
  const u8* data = reinterpret_cast<const u8*>(object.data);
  // Drops one level at a time until the whole range has a generation. If four levels are asked for
  // and memory ends after the third, the second pass returns three. Memory that the host does not
  // track is taken at its full size with an unknown generation, since no smaller size would ever
  // become known.
  for (;; --shape.mipCount) {
    const u64 size = source_bytes(shape);
    const u64 generation = GenerationOf(data, size);
    if (generation != gfx::kUnknownGeneration || !IsGuestMemory(data))
      return {{data, size}, generation};
    if (shape.mipCount == 1) return {};
  }
}

// For those who look for textures that are made again and again.
void TraceAllocation(const void* data, const TextureShape& shape, u64 sourceBytes, u64 cached) {
  // The environment is read once, at the first call. The count ends the output after 4096 lines.
  static const bool wanted = std::getenv("OXBARROW_TRACE_KELVANE_TEXTURE_ALLOC") != nullptr;
  static u32 count = 0;
  if (!wanted || count >= 4096) return;
  fmt::print(stderr,
             "[kelvane-static-texture-allocation] n={} data={} width={} height={} mips={} "
             "format={} source_bytes={} "
             "source_cache={}\n",
             ++count, data, shape.width, shape.height, shape.mipCount, shape.format, sourceBytes,
             cached);
}

// One line every five seconds about the caches, for those who ask.
void ReportCaches(const Caches& caches) {
  static const bool wanted = platform::IsSwitchedOn("OXBARROW_KELVANE_PERFORMANCE_TRACE");
  // Starts at the time of the first call, so the first report comes at once and the later ones at
  // least five seconds apart.
  static auto next = std::chrono::steady_clock::now();
  if (!wanted || std::chrono::steady_clock::now() < next) return;
  next = std::chrono::steady_clock::now() + std::chrono::seconds(5);
  const auto report = [](const char* name, const RawTextureSnapshotCache& cache,
                         const std::string& digests) {
    const RawTextureSnapshotCache::Statistics& s = cache.statistics();
    Log.report(OCHRE_LOG_INFO,
               "[{}] lookups={} hits={} misses={} evictions={} replacements={} key_probes={} "
               "byte_validations={} "
               "generation_hits={}{} entries={} source_bytes={} source_budget={} entry_limit={}",
               name, s.lookups, s.hits, s.misses, s.evictions, s.replacements, s.keyProbes,
               s.byteValidations, s.generationHits, digests, cache.size(), cache.source_size(),
               cache.limits().sourceBytes, cache.limits().entries);
  };
  report("kelvane-raw-cache", caches.snapshots, "");
  report("kelvane-raw-palette-cache", caches.palettes,
         fmt::format(" palette_digest_skips=0 palette_digest_calls={}", caches.paletteDigests));
}

// Looks the texture up, or makes it from a copy of the texels: the game may write them meanwhile,
// and what is kept must be what was decoded.
template <class Make>
TexturePtr FindOrMake(RawTextureSnapshotCache& cache, const gfx::SnapshotKey& key,
                      const Source& source, Make make) {
  // SourceOf found not even one level. The map then gets no texture, and nothing is cached.
  if (source.bytes.empty()) return nullptr;
  {
    const producer_profile::Scope scope(producer_profile::Stage::DuplicateTexture);
    if (TexturePtr known = cache.Lookup(key, source.bytes, source.generation)) return known;
  }
  // The generation was read before this copy. If the game writes in between, the entry carries the
  // older generation, so a later lookup does not take it for current on that ground.
  std::vector<u8> snapshot(source.bytes.begin(), source.bytes.end());
  TexturePtr texture = gfx::texture_replacement::find_or_make(
      key.shape, snapshot, source.palette, [&] { return make(ArrayRef<u8>(snapshot)); });
  // A failed decode is not stored, so the next draw that samples the texture tries again.
  if (texture != nullptr) cache.Store(key, std::move(snapshot), source.generation, texture);
  return texture;
}

// Where copies land, memory need not hold what the texture shows.
template <class Make>
TexturePtr MakeLarge(const GXTexObj_& object, const TextureShape& shape, ArrayRef<u8> texels,
                     Make make) {
  // An address known as a copy's target goes straight to `make`, because the upscaler would be
  // given texels that may have nothing to do with the picture.
  const void* address = reinterpret_cast<const void*>(object.data);
  if (g_copyTextures.byAddress.contains(address)) return make();
  return gfx::texture_upscale::find_or_make({address, shape, object.mode0, texels}, make);
}

TexturePtr StaticTexture(const GXTexObj_& object, TextureShape shape) {
  const producer_profile::Scope scope(producer_profile::Stage::StaticTexture);
  // This must come before the key is built: SourceOf may lower the mipCount of the local `shape`,
  // and the key, the decoder and the upscaler must all see the lowered count.
  const Source source = SourceOf(object, shape);
  return FindOrMake(
      TextureCaches().snapshots, {source.bytes.data(), shape}, source, [&](ArrayRef<u8> texels) {
        TraceAllocation(source.bytes.data(), shape, texels.size(),
                        TextureCaches().snapshots.size());
        return MakeLarge(object, shape, texels, [&] {
          return gfx::new_static_texture_2d(shape.width, shape.height, shape.mipCount, shape.format,
                                            texels, false, "GX Static Texture");
        });
      });
}

// Decodes indices and palette to RGBA8 on the CPU. The palette's digest is part of the key, so the
// same texels under two palettes make two entries, and a changed palette is a miss even when the
// texels are untouched.
TexturePtr StaticPaletteTexture(const GXTexObj_& object, TextureShape shape,
                                const gfx::Palette& palette) {
  Source source = SourceOf(object, shape);
  if (palette.fromObject) source.palette = &palette;
  const gfx::SnapshotKey key{source.bytes.data(), shape, palette.digest};
  return FindOrMake(TextureCaches().palettes, key, source, [&](ArrayRef<u8> texels) -> TexturePtr {
    // Palette entries are two bytes each, so 512 bytes are passed on as 256 entries.
    const gfx::ConvertedTexture colors =
        gfx::convert_texture_palette(shape.format, shape.width, shape.height, shape.mipCount,
                                     texels, static_cast<GXTlutFmt>(palette.format),
                                     static_cast<u16>(palette.entries.size() / 2), palette.entries);
    if (colors.data.empty()) return nullptr;
    // The upscaler gets the converted colours and their format, not the indices: blending
    // neighbouring indices would give unrelated colours. The mip count is the converter's, too.
    const TextureShape colored{shape.width, shape.height, GX_TF_RGBA8_PC, colors.mipCount};
    return MakeLarge(object, colored, colors.data, [&] {
      TexturePtr texture =
          gfx::new_static_texture_2d(shape.width, shape.height, colors.mipCount, GX_TF_RGBA8_PC,
                                     colors.data, false, "GX Static Palette Texture");
      texture->hasArbitraryMips = colors.hasArbitraryMips;
      return texture;
    });
  });
}

// Null: the object's palette was never loaded, or is not all there.
const TlutSlot* PaletteSlotOf(const GXTexObj_& object) {
  // The slot number comes from the object, so it is checked before it indexes the array.
  if (object.tlutName >= kTlutCount) return nullptr;
  const TlutSlot& slot = g_gxState.tluts[object.tlutName];
  if (slot.data == nullptr || slot.count == 0) return nullptr;
  // A palette that runs past the end of guest memory is refused as a whole, whereas a texture only
  // loses levels. One outside guest memory has no generation and is accepted as it is.
  const bool whole = GenerationOf(slot.data, u64{slot.count} * 2) != gfx::kUnknownGeneration;
  return whole || !IsGuestMemory(slot.data) ? &slot : nullptr;
}

TexturePtr Resolve(const GXTexObj_& object) {
  // A copy wins over memory, even when object.data is set. With a palette format the copy is
  // converted through the palette, which is why a missing palette gives null before the copy is
  // looked at.
  const CopyTextureRef* copy = find_copy_texture_for_texobj(object);
  const TextureShape shape = gfx::shape_of(object);
  if (gfx::is_palette_format(shape.format)) {
    const TlutSlot* slot = PaletteSlotOf(object);
    if (slot == nullptr) return nullptr;
    const gfx::Palette palette = gfx::palette_of(*slot);
    ++TextureCaches().paletteDigests;
    if (copy != nullptr)
      return TextureCaches().convertedCopies.Convert(*copy, shape.format, palette);
    return object.data != 0 ? StaticPaletteTexture(object, shape, palette) : nullptr;
  }
  if (copy != nullptr) return copy->texture;
  return object.data != 0 ? StaticTexture(object, shape) : nullptr;
}

}  // namespace

void resolve_sampled_textures(const ShaderInfo& info) {
  const producer_profile::Scope scope(producer_profile::Stage::Textures);
  // Both run before the loop, so that all maps of this draw see the same state.
  gfx::texture_replacement::apply_loaded();
  gfx::texture_upscale::apply_completed();
  Caches& caches = TextureCaches();
  for (u32 map = 0; map < kTexMapCount; ++map) {
    if ((info.texMapsUsed >> map & 1) == 0) continue;
    caches.sampledSinceInvalidation = true;
    gfx::TextureBind& bind = gfx::g_boundTextures[map];
    // A copy of the object, because the format is changed below and the game's own state must stay
    // as it was loaded.
    bind.texObj = g_gxState.loadedTexObjs[map];
    bind.texture = Resolve(bind.texObj);
    if (bind.texture == nullptr) {
      bind.texObj.format = GX_TF_RGBA8;
    } else {
      bind.texture->lastUse = gfx::current_frame();
      const u32 format = bind.texture->gxFormat;
      // The format now tells what the GPU texture holds, not what the game asked for: a palette
      // texture was decoded to RGBA8, so shaders must not treat it as indices.
      bind.texObj.format = format == gfx::kHostTextureFormat ? u32{GX_TF_RGBA8_PC} : format;
    }
  }
  ReportCaches(caches);
}

// The flag keeps repeated calls cheap: of ten calls between two draws, only the first can mark the
// state dirty.
void invalidate_static_texture_cache() {
  Caches& caches = TextureCaches();
  if (!caches.sampledSinceInvalidation) return;
  caches.sampledSinceInvalidation = false;
  mark_dirty();  // else the next draw is merged with the last one
}

// Empties the three caches only; g_boundTextures keeps what the last draw put there.
void clear_texture_caches() {
  Caches& caches = TextureCaches();
  caches.snapshots.Clear();
  caches.palettes.Clear();
  caches.convertedCopies.Clear();
}

}  // namespace ochre::gx
