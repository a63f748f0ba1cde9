// Guest textures and palettes bound straight into the decoder's state, and what else tells the
// renderer about textures in memory.
#include "gx/gx_texture.h"
#include "ochre/api/register_shadow.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/stream_control.h"
#include "ochre/stream/stream_writer.h"

using namespace ochre;
using namespace ochre::gx;

namespace {

// The binding must come after everything written before, and never while another thread decodes.
void FinishEarlierCommands() {
  // The decoder thread goes on without draining. Other callers drain if bytes are still buffered
  // or the asynchronous decoder is busy, so that earlier draws do not see the new binding.
  if (fifo::on_decoder_thread()) return;
  if (fifo::get_buffer_size() != 0 || !fifo::async_idle()) fifo::drain();
}

void WriteScale(GXTexCoordID coord) {
  fifo::write_bp(g_shadow.texCoordScaleS[coord]);
  fifo::write_bp(g_shadow.texCoordScaleT[coord]);
}

bool HasManualScale(GXTexCoordID coord) { return g_shadow.manualScaleMask >> coord & 1; }

// Both axes have a word of their own with the same layout, so one bit number serves for S and T.
void SetScaleFlag(GXTexCoordID coord, u32 bit, bool s, bool t) {
  set_bits(g_shadow.texCoordScaleS[coord], bit, 1, s);
  set_bits(g_shadow.texCoordScaleT[coord], bit, 1, t);
  if (HasManualScale(coord)) WriteScale(coord);  // else it is computed for the next draw
}

}  // namespace

void GXBindRawTextureMemory(u32 map, const void* data, u32 width, u32 height, u32 format,
                            u8 flags) {
  FinishEarlierCommands();
  // at() throws for a map outside the array, before anything has been changed.
  GXTexObj_& slot = g_gxState.loadedTexObjs.at(map);
  slot.data = reinterpret_cast<u64>(data);
  slot.width = width;
  slot.height = height;
  slot.format = format;
  // The mipmap flag of the previous texture is dropped unless the caller passes it again; the
  // slot's other flags stay set.
  slot.flags = (slot.flags & ~kTexObjMipmapped) | kTexObjRawBinding | flags;
  mark_dirty();
}

// The palette goes into the slot with the same number as the texture map, and the texture is
// pointed at that slot.
void GXBindRawTexturePalette(u32 map, const void* data, u32 format, u16 count, u64 version) {
  FinishEarlierCommands();
  GXTexObj_& object = g_gxState.loadedTexObjs.at(map);
  TlutSlot& slot = g_gxState.tluts[map];
  // Binding the same palette again leaves the state clean. The contents are not compared, so a
  // caller that changes them in place must pass another version.
  const bool same = slot.data == data && slot.format == format && slot.count == count &&
                    slot.version == version && (slot.flags & kTexObjRawBinding) &&
                    object.tlutName == map;
  if (same) return;
  slot.data = data;
  slot.format = format;
  slot.count = count;
  slot.version = version;
  slot.flags |= kTexObjRawBinding;
  object.tlutName = map;
  mark_dirty();
}

void GXInvalidateTexAll() { fifo::write_subcommand(fifo::kSubInvalidateTextures); }

// The copy is named by the address it was made to; null names none and is ignored.
void GXDestroyCopyTex(const void* destination) {
  if (destination == nullptr) return;
  fifo::write_subcommand(fifo::kSubEvictCopyTexture);
  fifo::write_u64(reinterpret_cast<u64>(destination));
}

// Disabling only clears the coordinate's bit. The old numbers stay in the shadow until
// WriteTexCoordScale next computes that coordinate.
void GXSetTexCoordScaleManually(GXTexCoordID coord, bool enable, u16 scaleS, u16 scaleT) {
  g_shadow.manualScaleMask &= ~(1u << coord);
  if (!enable) return;
  g_shadow.manualScaleMask |= 1u << coord;
  // The register holds the size less one, so a scale of 256 is stored as 255. Only the low 16 bits
  // change, which keeps the wrap and bias flags.
  set_bits(g_shadow.texCoordScaleS[coord], 0, 16, scaleS - 1u);
  set_bits(g_shadow.texCoordScaleT[coord], 0, 16, scaleT - 1u);
  WriteScale(coord);
}

void GXSetTexCoordCylWrap(GXTexCoordID coord, bool wrapS, bool wrapT) {
  SetScaleFlag(coord, 17, wrapS, wrapT);
}
// This lasts only for coordinates with a manual scale: for the others WriteTexCoordScale sets bit
// 16 anew from the texture's wrap mode. It leaves the cylinder wrap in bit 17 alone.
void GXSetTexCoordBias(GXTexCoordID coord, bool biasS, bool biasT) {
  SetScaleFlag(coord, 16, biasS, biasT);
}
