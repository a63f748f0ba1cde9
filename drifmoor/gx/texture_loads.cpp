// Textures and palettes on their way into the renderer's maps.
//
// The renderer itself notices when their memory changes.
#include <algorithm>
#include <bit>
#include <cstdio>

#include "bridge/bp_registers.h"
#include "bridge/copy_destinations.h"
#include "diagnostics/trace_budget.h"
#include "drifmoor/gx/caller.h"
#include "drifmoor/gx/functions.h"
#include "drifmoor/gx/library_state.h"
#include "drifmoor/gx/texture_objects.h"
#include "gx/gx_texture.h"

namespace {

// GXLoadTlut takes names 0 to 19 and drops the rest.
constexpr u32 kTluts = 20;

// Null: it can be loaded.
const char* ReasonAgainst(u32 format) {
  // The string that comes back goes into the log line as the reason. GX_CTF_YUVA8 is the one copy
  // format among those that can be loaded.
  switch (format) {
    case GX_TF_I4:
    case GX_TF_I8:
    case GX_TF_IA4:
    case GX_TF_IA8:
    case GX_TF_RGB565:
    case GX_TF_RGB5A3:
    case GX_TF_RGBA8:
    case GX_TF_C4:
    case GX_TF_C8:
    case GX_TF_C14X2:
    case GX_TF_CMPR:
    case GX_TF_Z8:
    case GX_TF_Z16:
    case GX_TF_Z24X8:
    case GX_CTF_YUVA8: return nullptr;
    case GX_CTF_R4:
    case GX_CTF_RA4:
    case GX_CTF_RA8:
    case GX_CTF_A8:
    case GX_CTF_R8:
    case GX_CTF_G8:
    case GX_CTF_B8:
    case GX_CTF_RG8:
    case GX_CTF_GB8:
    case GX_CTF_Z4:
    case GX_CTF_Z8M:
    case GX_CTF_Z8L:
    case GX_CTF_Z16L: return "unsupported-format";
    default: return "unknown-format";
  }
}

// What the game has loaded into a map. The same texture keeps its object, so that the renderer can
// join draws.
struct LoadedMap {
  TextureImage image{};
  TextureSampling sampling{};
  // The palette's name, not its contents: other colors loaded under the same name don't cause the
  // object to be built again.
  u32 tlutName = 0;
  GXTexObj object{};
};
// Indexed by map without a check, so GXLoadTexObj turns away ids from GX_MAX_TEXMAP on before it
// gets here.
LoadedMap g_maps[GX_MAX_TEXMAP];

void LoadPlaceholder(u32 map) {
  // Clearing the entry also forgets the last image. Its address is then 0, which no loadable image
  // has, so the next good texture differs from it and is built anew.
  g_maps[map] = {};
  GXTexObj& object = g_maps[map].object;
  // One texel without data replaces whatever the map held, so a rejected load doesn't leave the
  // previous texture in place.
  GXInitTexObj(&object, nullptr, 1, 1, GX_TF_RGBA8, GX_CLAMP, GX_CLAMP, false);
  GXLoadTexObj(&object, GXTexMapID{map});
}

// A value that the renderer has no name for gives way to a common one.
void Sanitise(TextureImage& image, TextureSampling& sampling) {
  // The guest's wrap fields have two bits and can therefore hold 3, one past GX_MIRROR.
  if (image.wrapS > GX_MIRROR) image.wrapS = GX_CLAMP;
  if (image.wrapT > GX_MIRROR) image.wrapT = GX_CLAMP;
  // The number of the smallest mip level: 256x64 gives bit_width(256) - 1 = 8. Image() gives sizes
  // of at least 1, so the subtraction can't wrap.
  const u32 lastLevel = std::bit_width(std::max<u32>(image.width, image.height)) - 1;
  sampling.maxLod = std::min(sampling.maxLod, static_cast<f32>(lastLevel));
  // Has to follow the line above, or minLod could end up over maxLod. For a 16x16 texture with
  // LODs 5 to 10, maxLod becomes 4 and then minLod does too.
  sampling.minLod = std::min(sampling.minLod, sampling.maxLod);
  sampling.maxAniso = std::min<u32>(sampling.maxAniso, GX_ANISO_4);
}

// False, after a log line: the memory behind the object doesn't hold a texture.
bool IsLoadable(u32 object, u32 map, const TextureImage& image, const TextureSampling& sampling) {
  // With the high bit added further down, address 0 would look like the start of main memory, so
  // it is turned away here.
  if (image.address == 0) {
    static TraceBudget log(64);
    if (log.Take()) {
      std::fprintf(stderr,
                   "[gx] GXLoadTexObj rejected reason=invalid-meta oa=0x%08X tid=%u data=0x%08X "
                   "%ux%u\n",
                   object, map, image.address, image.width, image.height);
    }
    return false;
  }
  if (const char* reason = ReasonAgainst(image.format)) {
    static TraceBudget log(128);
    if (log.Take()) {
      std::fprintf(stderr, "[gx] GXLoadTexObj rejected reason=%s oa=0x%08X tid=%u fmt=0x%X %ux%u\n",
                   reason, object, map, image.format, image.width, image.height);
    }
    return false;
  }
  // Sanitise must have run: it holds maxLod to the last level, at most 10 for 1024 texels, which
  // fits the u8 below. A fraction is cut off, so 4.5 counts as 4.
  const u32 maxLod = static_cast<u32>(sampling.maxLod);
  const u32 size = GXGetTexBufferSize(image.width, image.height, image.format, image.mipmap,
                                      static_cast<u8>(maxLod));
  // The image's address is physical, and the high bit turns it into the guest's cached address.
  // The full size has to lie in memory, and a size of 0 counts as a failure.
  if (size != 0 && Memory::Contains(image.address | 0x80000000, size)) return true;
  static TraceBudget log(64);
  if (log.Take()) {
    const CpuContext caller = Caller();
    std::fprintf(stderr,
                 "[gx] GXLoadTexObj rejected reason=data-out-of-range oa=0x%08X tid=%u data=0x%08X "
                 "size=0x%X %ux%u fmt=0x%X mip=%u maxLod=%u pc=0x%08X lr=0x%08X\n",
                 object, map, image.address, size, image.width, image.height, image.format,
                 image.mipmap, maxLod, caller.pc, caller.lr);
  }
  return false;
}

// Builds the renderer's object from the stored fields. They must have passed IsLoadable, since the
// texel pointer is taken here without another range check.
void InitObject(LoadedMap& loaded) {
  const TextureImage& image = loaded.image;
  const TextureSampling& sampling = loaded.sampling;
  const u8* texels = Memory::GetPointer(image.address | 0x80000000);
  const GXTexFmt format{image.format};
  const GXTexWrapMode wrapS{image.wrapS}, wrapT{image.wrapT};
  if (IsPaletteTexFormat(image.format)) {
    GXInitTexObjCI(&loaded.object, texels, image.width, image.height, format, wrapS, wrapT,
                   image.mipmap, loaded.tlutName);
  } else {
    GXInitTexObj(&loaded.object, texels, image.width, image.height, format, wrapS, wrapT,
                 image.mipmap);
  }
  // The init calls above set default filters and LODs, so the game's values have to come after
  // them.
  GXInitTexObjLOD(&loaded.object, sampling.minFilter, sampling.magFilter, sampling.minLod,
                  sampling.maxLod, sampling.lodBias, sampling.biasClamp, sampling.edgeLod,
                  GXAnisotropy{sampling.maxAniso});
}

void Load(const GuestTexObj& object, u32 map) {
  // Sanitise works on these copies; the guest's object stays as the game wrote it.
  TextureImage image = object.Image();
  TextureSampling sampling = object.Sampling();
  const u32 tlutName = object.TlutName();
  Sanitise(image, sampling);
  if (!IsLoadable(object.address, map, image, sampling)) return LoadPlaceholder(map);
  LoadedMap& loaded = g_maps[map];
  // Both sides have been through Sanitise. Comparing the raw values instead would rebuild an
  // object on every load whenever one of its values had to be changed.
  if (loaded.image != image || loaded.sampling != sampling || loaded.tlutName != tlutName) {
    loaded.image = image;
    loaded.sampling = sampling;
    loaded.tlutName = tlutName;
    InitObject(loaded);
  }
  // An unchanged object skips only the initialisation; it is still loaded.
  GXLoadTexObj(&loaded.object, GXTexMapID{map});
}

// ---- Palettes

// A palette object of the game. As with textures, its bytes are all there is to it.
struct GuestTlutObj {
  static constexpr u32 kSize = 12;
  u32 address;

  Field<u32> Format() const { return {address}; }  // GXTlutFmt
  Field<u32> Colors() const { return {address + 0x04}; }
  Field<u16> Entries() const { return {address + 0x08}; }  // 0: not a palette
};

// Logs the first failure only. An entry takes two bytes, so 256 entries need 512 bytes at
// Colors(). This runs at init and again at load, because the game can change the object or its
// memory in between.
bool IsValid(GuestTlutObj palette) {
  const u32 colors = palette.Colors(), format = palette.Format(), entries = palette.Entries();
  if (colors == 0 || entries == 0) {
    std::fprintf(stderr, "[gx] invalid TLUT data (oa=0x%08X)\n", palette.address);
  } else if (format > GX_TL_RGB5A3) {
    std::fprintf(stderr, "[gx] invalid TLUT format 0x%X (oa=0x%08X)\n", format, palette.address);
  } else if (!Memory::Contains(colors, entries * 2)) {
    std::fprintf(stderr, "[gx] invalid TLUT range (oa=0x%08X data=0x%08X entries=%u)\n",
                 palette.address, colors, entries);
  } else {
    return true;
  }
  return false;
}

}  // namespace

void GX__LoadTexObj_80170f2c(u32 object, u32 map) {
  // Comes before everything that uses map as an index, the register values as well as g_maps.
  if (map >= GX_MAX_TEXMAP) {
    static TraceBudget log(128);
    if (log.Take()) {
      std::fprintf(stderr, "[gx] GXLoadTexObj: invalid tex map id %u (oa=0x%08X)\n", map, object);
    }
    return;
  }
  InvalidateWaitingRanges();
  // A texture that a display list has loaded there is gone, and its palette with it.
  g_kelvaneRawBp.values[KelvaneRawBp::OfMap(KelvaneRawBp::kTextureImage0, map)] = 0;
  // The fields are read straight from guest memory, so all 32 bytes must be there first.
  if (Memory::Contains(object, GuestTexObj::kSize)) {
    Load({object}, map);
  } else {
    static TraceBudget log(64);
    if (log.Take()) {
      std::fprintf(stderr, "[gx] GXLoadTexObj rejected reason=no-metadata oa=0x%08X tid=%u\n",
                   object, map);
    }
    LoadPlaceholder(map);
  }
  // Done for a real texture and for the placeholder alike, since either one replaces what the map
  // held.
  WithGxData([](GuestGxData gx) {
    gx.DirtyState() = gx.DirtyState() | 1;
    gx.PendingWrites() = 0;
  });
}

// There is no texture memory whose regions could matter.
void GX__LoadTexObjPreLoaded_80170dc8(u32 object, u32, u32 map) {
  GX__LoadTexObj_80170f2c(object, map);
}

void GX__InitTlutObj_80170f80(u32 object, u32 colors, u32 format, u32 entries) {
  const GuestTlutObj palette{object};
  palette.Format() = format;
  palette.Colors() = colors;
  palette.Entries() = static_cast<u16>(entries);
  // Reads back the fields just written, so it has to come last. A count of 0x10000 is cut to 0 by
  // the cast and so ends up here as well.
  if (!IsValid(palette)) palette.Entries() = 0;
}

void GX__LoadTlut_80170fa8(u32 object, u32 name) {
  if (name >= kTluts) {
    std::fprintf(stderr, "[gx] GXLoadTlut: invalid TLUT index %u (oa=0x%08X)\n", name, object);
    return;
  }
  // Stays empty when the palette is refused, and goes to GXLoadTlut all the same.
  GXTlutObj host{};
  const GuestTlutObj palette{object};
  // The order counts: Contains guards the reads that follow, and the test for 0 entries keeps a
  // palette that was refused at init from being logged by IsValid a second time.
  if (Memory::Contains(object, GuestTlutObj::kSize) && palette.Entries() != 0 && IsValid(palette)) {
    GXInitTlutObj(&host, Memory::GetPointer(palette.Colors()), GXTlutFmt{u32{palette.Format()}},
                  palette.Entries());
  } else {
    const CpuContext caller = Caller();
    std::fprintf(stderr,
                 "[gx] GXTex: invalid GXTlutObj @0x%08X (PC=0x%08X, LR=0x%08X, CTR=0x%08X)\n",
                 object, caller.pc, caller.lr, caller.ctr);
  }
  GXLoadTlut(&host, name);
  NoteRegistersWritten();
}
