// Textures and palettes out of guest memory.
#include <cstdio>
#include <set>
#include <stdexcept>
#include <tuple>

#include "bridge/bp_effects.h"
#include "bridge/bp_registers.h"
#include "bridge/fifo_traces.h"
#include "bridge/gx_stream.h"
#include "bridge/texture_loads.h"
#include "bridge/tlut_memory.h"
#include "diagnostics/performance_counters.h"
#include "diagnostics/trace_budget.h"
#include "guest_memory.h"
#include "gx/gx_control.h"
#include "gx/gx_texture.h"
#include "ochre.h"

using namespace KelvaneRawBp;

namespace {

constexpr u32 kMaps = 8;

struct Image {
  u16 width, height;
  u32 format;
};

// The register holds the last column and row rather than the size, so one is added to both: 63 and
// 31 describe a 64 by 32 image. The format comes from bits 20 to 23.
Image DecodeImage(u32 image0) {
  const auto [lastColumn, lastRow] = DecodePair(image0);
  return {static_cast<u16>(lastColumn + 1), static_cast<u16>(lastRow + 1), (image0 >> 20) & 0xF};
}

bool IsIndexed(u32 format) { return format >= GX_TF_C4 && format <= GX_TF_C14X2; }
bool IsKnown(u32 format) {
  return format <= GX_TF_RGBA8 || IsIndexed(format) || format == GX_TF_CMPR;
}

// Meant for indexed formats only: whatever is neither C4 nor C8 counts as 14-bit, which gives
// 16384 entries or 32768 bytes.
u32 PaletteEntries(u32 format) {
  return format == GX_TF_C4 ? 16 : format == GX_TF_C8 ? 256 : 16384;
}

void TraceBind(u32 map, u32 address, const Image& image, u32 bytes, bool mipmap) {
  // Each kind of texture once, and the first binds of any kind.
  constexpr size_t kMostKinds = 64;
  static auto& kinds = *new std::set<std::tuple<u32, u32, u32, u32>>;
  static u32 lines = 0;
  // The address is not part of a kind, so a texture of the same shape elsewhere is not new. The
  // size is tested before inserting: once 64 kinds are stored, nothing counts as new any more and
  // only the line limit decides.
  const bool isNew = kinds.size() < kMostKinds &&
                     kinds.insert({map, image.width, image.height, image.format}).second;
  if (!isNew && lines >= 32) return;
  ++lines;
  std::fprintf(
      stderr,
      "[gx] [kelvane-raw-texture] slot=%u address=0x%x width=%u height=%u format=%u bytes=%u "
      "mipmap=%d\n",
      map, address, image.width, image.height, image.format, bytes, mipmap ? 1 : 0);
}

// The low 10 bits of `tlut` count 512-byte blocks and the next two give the colour format: 0x803
// means format 2 at byte 1536.
void BindPalette(u32 map, u32 tlut, u32 textureFormat) {
  const u32 format = (tlut >> 10) & 3;
  if (format > GX_TL_RGB5A3) throw std::runtime_error("Invalid raw TLUT color format");
  const u32 entries = PaletteEntries(textureFormat), bytes = entries * 2;
  const u32 offset = (tlut & 0x3FF) * KelvaneTlutMemory::kBlockBytes;
  // Throws unless the full palette was loaded, even if the texels use only a few of its colours.
  const u8* colors = g_kelvaneTlutMemory.Span(offset, bytes);
  GXBindRawTexturePalette(map, colors, format, static_cast<u16>(entries),
                          g_kelvaneTlutMemory.Generation(offset, bytes));
  if (textureFormat != GX_TF_C4 || ochre_async_decoder_enabled()) return;
  GxStream::DumpFontTexture(g_kelvaneRawBp.values[OfMap(kTextureImage0, map)],
                            g_kelvaneRawBp.values[OfMap(kTextureImage3, map)], colors, format,
                            entries);
}

}  // namespace

// Turns the registers of one map into a TexBind record, which Perform later hands to the renderer
// without looking at the registers. Unknown formats throw before anything is emitted. The texels
// are passed by pointer, not copied.
void BindTextureFromMemory(u32 map) {
  const KelvanePerformance::Measurement measurement(KelvanePerformance::texture_bind);
  const auto& values = g_kelvaneRawBp.values;
  const Image image = DecodeImage(values[OfMap(kTextureImage0, map)]);
  if (!IsKnown(image.format))
    throw std::runtime_error("Kelvane raw texture format is not yet verified");
  const bool mipmap = (values[OfMap(kTextureMode0, map)] >> 5 & 3) != 0;
  // Whole levels only: 0x5800 gives 5, and the bits below are dropped.
  const u8 maxLod = static_cast<u8>(values[OfMap(kTextureMode1, map)] >> 12 & 0xF);
  const u32 bytes = GXGetTexBufferSize(image.width, image.height, image.format, mipmap, maxLod);
  // The register counts in units of 32 bytes, and the top bit makes the result a cached guest
  // address: 0x10000 becomes 0x80200000.
  const u32 address = values[OfMap(kTextureImage3, map)] << 5 | 0x80000000;
  KelvaneGxStream::Emit(KelvaneGxStream::TexBind{.texels = Memory::GetPointer(address, bytes),
                                                 .width = image.width,
                                                 .height = image.height,
                                                 .format = image.format,
                                                 .map = static_cast<u8>(map),
                                                 .mipmap = mipmap});
  GxStream::NoteTextureBind(image.width, image.height);
  TraceBind(map, address, image, bytes, mipmap);
}

// The source register must be written before the trigger. The trigger's low 10 bits choose the
// target block, and the 11 above them count 32-byte lines: 0x4002 loads 512 bytes to offset 1024.
void LoadPalette(u32 trigger) {
  const u32 source = g_kelvaneRawBp.values[kTlutSource] << 5 | 0x80000000;
  const u32 bytes = (trigger >> 10 & 0x7FF) * 32;
  const u32 offset = (trigger & 0x3FF) * KelvaneTlutMemory::kBlockBytes;
  KelvaneGxStream::Emit(
      KelvaneGxStream::TlutLoad{.source = bytes == 0 ? nullptr : Memory::GetPointer(source, bytes),
                                .tmemOffset = offset,
                                .bytes = bytes});
  static TraceBudget trace(16);
  if (trace.Take()) {
    std::fprintf(stderr, "[gx] [kelvane-raw-tlut-load] source=0x%x tmem=0x%x bytes=%u\n", source,
                 offset, bytes);
  }
}

// Collects the format and palette register of each map, with a bit in `candidates` where the
// format is indexed: maps 0 and 2 give 5. Without such a map, neither state is published nor a
// record emitted.
void GX_HLE_KelvaneBindDrawPalettes(GXVtxFmt format) {
  const KelvanePerformance::Measurement measurement(KelvanePerformance::palette_scan);
  KelvaneGxStream::BindPalettes request{};
  request.vertexFormat = static_cast<u8>(format);
  for (u32 map = 0; map < kMaps; ++map) {
    const u32 textureFormat = g_kelvaneRawBp.values[OfMap(kTextureImage0, map)] >> 20 & 0xF;
    if (IsIndexed(textureFormat)) request.candidates |= 1u << map;
    request.formats[map] = static_cast<u8>(textureFormat);
    request.tluts[map] = g_kelvaneRawBp.values[OfMap(kTextureTlut, map)];
  }
  if (request.candidates == 0) return;
  GXOchrePublishDirtyState();  // decides which maps the draw samples
  KelvaneGxStream::Emit(request);
}

namespace KelvaneGxStream {

void Perform(const TexBind& record) {
  GXBindRawTextureMemory(record.map, record.texels, record.width, record.height, record.format,
                         record.mipmap ? kTexObjMipmapped : 0);
}

void Perform(const TlutLoad& record) {
  g_kelvaneTlutMemory.Load(record.tmemOffset, record.source, record.bytes);
}

void Perform(const BindPalettes& record) {
  // An indexed texture may still be set on a map that this draw does not sample. Masking it out
  // matters, because BindPalette would throw if its palette had not been loaded.
  const u32 sampled = record.candidates & GXRawDrawTextureMask(GXVtxFmt{record.vertexFormat});
  for (u32 map = 0; map < kMaps; ++map) {
    if (sampled >> map & 1) BindPalette(map, record.tluts[map], record.formats[map]);
  }
}

}  // namespace KelvaneGxStream
