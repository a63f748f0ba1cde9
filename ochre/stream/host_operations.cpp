/*
 * Runs the host subcommands of the command stream. A handler checks that its operands are all
 * there, reads them, changes the shared GX state or calls into the renderer, and returns the Step
 * by which the decoder goes on; operands that are cut short give Drop. Arrays and textures that
 * are set again unchanged are recognised, so they do not mark the state as changed. A host
 * callback is not run during decoding: it is parked, decoding is left, and
 * dispatch_pending_host_callback runs it afterwards.
 */
#include "ochre/stream/host_operations.h"

#include <string_view>
#include <utility>

#include "ochre/core/log.h"
#include "ochre/pass/recording.h"
#include "ochre/pass/viewport_mapping.h"
#include "ochre/sampling/copy_texture_cache.h"
#include "ochre/sampling/texture_resolve.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/command_format.h"
#include "ochre/stream/decoder.h"
#include "ochre/stream/draw_recorder.h"

namespace ochre::gx::fifo {
namespace {

constexpr Module Log{"ochre::gx::fifo"};

HostCallback s_hostCallback = nullptr;

struct PendingCallback {
  bool pending = false;
  u32 id = 0;
  const u8* payload = nullptr;  // inside the buffer being decoded
  u32 size = 0;
};
// There is one slot only. A second callback read before the first was dispatched would overwrite
// it, so ReadHostCallback returns Leave at once and process_all dispatches after each call of
// process.
PendingCallback s_pendingCallback;

// An address takes 64 bits in the stream whatever the size of a pointer, so the operand lengths
// below are the same on every platform.
const void* ReadPointer(ByteReader& reader) {
  return reinterpret_cast<const void*>(reader.Read64());
}

Step SetRenderViewport(ByteReader& reader) {
  if (!reader.Has(24)) return Step::Drop;
  webgpu::Viewport viewport;
  // The order of this list is the order of the values in the stream: six floats of 4 bytes, the 24
  // tested above.
  for (f32* field : {&viewport.left, &viewport.top, &viewport.width, &viewport.height,
                     &viewport.znear, &viewport.zfar}) {
    *field = reader.ReadFloat();
  }
  set_render_viewport(viewport);
  return Step::Next;
}

Step SetRenderScissor(ByteReader& reader) {
  if (!reader.Has(16)) return Step::Drop;
  gfx::ClipRect rect;
  for (s32* field : {&rect.x, &rect.y, &rect.width, &rect.height}) *field = s32(reader.Read32());
  set_render_scissor(rect);
  return Step::Next;
}

Step SetArray(ByteReader& reader, u32 attr) {
  // 8 bytes of address, 4 of size and 1 of byte order.
  if (!reader.Has(13)) return Step::Drop;
  const void* data = ReadPointer(reader);
  const u32 size = reader.Read32();
  const bool littleEndian = reader.Read8() == 1;
  ArrayState& array = g_gxState.arrays[attr];
  // Only address, size and byte order are compared. New contents at the same address do not show
  // here, and the staged copy stays in use.
  if (array.data == data && array.size == size && array.littleEndian == littleEndian)
    return Step::Next;
  array.data = data;
  array.size = size;
  array.littleEndian = littleEndian;
  // The staged copy was made from the old address, size or byte order, so the next draw must not
  // reuse it.
  forget_staged_array(attr);
  mark_pipeline_changed();
  return Step::Next;
}

Step BindTexture(ByteReader& reader) {
  // 1 byte of map, 8 of address, four words, 1 byte for mipmaps and two more words: 1 + 8 + 16 + 1
  // + 8 = 34.
  if (!reader.Has(34)) return Step::Drop;
  const u8 map = reader.Read8();
  GXTexObj_ bound{};
  bound.data = reader.Read64();
  bound.width = reader.Read32();
  bound.height = reader.Read32();
  bound.format = reader.Read32();
  bound.tlutName = reader.Read32();
  bound.flags = reader.Read8() != 0 ? kTexObjMipmapped : 0;
  bound.id = reader.Read32();
  bound.dataGeneration = reader.Read32();
  // The range is checked only after all operands are read. A map out of range is thus skipped with
  // the reader at the next command.
  if (map >= kTexMapCount) return Step::Next;

  GXTexObj_& slot = g_gxState.loadedTexObjs[map];
  // A binding from the stream never carries kTexObjRawBinding. A slot that EvictObject marked raw
  // therefore differs here even if all other fields agree, and is bound anew.
  const bool same = slot.data == bound.data && slot.width == bound.width &&
                    slot.height == bound.height && slot.format == bound.format &&
                    slot.tlutName == bound.tlutName && slot.id == bound.id &&
                    slot.dataGeneration == bound.dataGeneration &&
                    (slot.flags & (kTexObjRawBinding | kTexObjMipmapped)) == bound.flags;
  if (same) return Step::Next;
  slot.data = bound.data;
  slot.width = bound.width;
  slot.height = bound.height;
  slot.format = bound.format;
  slot.tlutName = bound.tlutName;
  slot.id = bound.id;
  slot.dataGeneration = bound.dataGeneration;
  // This command decides just these two flags; the slot's other flags survive.
  slot.flags = (slot.flags & ~(kTexObjRawBinding | kTexObjMipmapped)) | bound.flags;
  mark_dirty();
  return Step::Next;
}

Step BindTlut(ByteReader& reader) {
  if (!reader.Has(23)) return Step::Drop;
  const u8 name = reader.Read8();
  TlutSlot bound;
  bound.data = ReadPointer(reader);
  bound.format = reader.Read32();
  bound.count = reader.Read16();
  bound.id = reader.Read32();
  bound.version = reader.Read32();
  if (name >= kTlutCount) return Step::Next;
  TlutSlot& slot = g_gxState.tluts[name];
  // The assignment below replaces the whole slot, so its other flags are carried over first. The
  // raw mark goes, as the new binding brings an identity of its own.
  bound.flags = slot.flags & ~kTexObjRawBinding;
  slot = bound;
  mark_dirty();
  return Step::Next;
}

// The identity of an evicted object proves nothing any more: what is still bound is treated as raw
// memory.
template <class Slots>
Step EvictObject(ByteReader& reader, Slots& slots) {
  if (!reader.Has(4)) return Step::Drop;
  const u32 id = reader.Read32();
  for (auto& slot : slots) {
    // Several slots can hold the same object, so the search goes on after a match.
    if (slot.id == id) slot.flags |= kTexObjRawBinding;
  }
  mark_dirty();
  return Step::Next;
}

Step EvictCopyTexture(ByteReader& reader) {
  if (!reader.Has(8)) return Step::Drop;
  evict_copy_texture(ReadPointer(reader));
  return Step::Next;
}

Step RunWithString(ByteReader& reader, void (*use)(std::string_view)) {
  if (!reader.Has(2)) return Step::Drop;
  const u16 length = reader.Read16();
  if (!reader.Has(length)) return Step::Drop;
  // The view points into the command bytes and has no promised terminator, so `use` must go by the
  // length and copy what it wants to keep.
  use({reinterpret_cast<const char*>(reader.ReadBytes(length)), length});
  return Step::Next;
}

Step ReadHostCallback(ByteReader& reader) {
  if (!reader.Has(8)) return Step::Drop;
  const u32 id = reader.Read32();
  const u32 size = reader.Read32();
  if (!reader.Has(size)) return Step::Drop;
  // The payload is not copied. It stays readable because process_all dispatches the callback while
  // it still holds the bytes being decoded.
  s_pendingCallback = {true, id, reader.ReadBytes(size), size};
  return Step::Leave;
}

}  // namespace

Step run_host_operation(ByteReader& reader) {
  if (!reader.Has(2)) return Step::Drop;
  const u16 operation = reader.Read16();
  // The distance from the base selects the attribute: the base itself is GX_VA_POS, base + 1 the
  // attribute after it. The range test also bounds the index that SetArray uses.
  if (operation >= kSubArrayBase && operation <= kSubArrayBaseLast) {
    return SetArray(reader, GX_VA_POS + (operation - kSubArrayBase));
  }
  switch (operation) {
    case kSubRenderViewport: return SetRenderViewport(reader);
    case kSubRenderScissor: return SetRenderScissor(reader);
    case kSubPushDebugGroup: return RunWithString(reader, gfx::push_debug_group);
    case kSubPopDebugGroup: gfx::pop_debug_group(); return Step::Next;
    case kSubInsertDebugMarker: return RunWithString(reader, gfx::insert_debug_marker);
    case kSubBindTexture: return BindTexture(reader);
    case kSubBindTlut: return BindTlut(reader);
    case kSubEvictTexture: return EvictObject(reader, g_gxState.loadedTexObjs);
    case kSubEvictTlut: return EvictObject(reader, g_gxState.tluts);
    case kSubEvictCopyTexture: return EvictCopyTexture(reader);
    case kSubInvalidateTextures: invalidate_static_texture_cache(); return Step::Next;
    case kSubHostCallback: return ReadHostCallback(reader);
  }
  // Only the report is limited. The Drop happens each time, because the length of an unknown
  // command is not known and nothing behind it can be found.
  static ReportLimit limit(16);
  if (limit.Allows()) {
    Log.report(OCHRE_LOG_WARNING, "Unknown Ochre subcommand: {:04X}; stopping FIFO decode",
               operation);
  }
  return Step::Drop;
}

void set_host_callback(HostCallback callback) { s_hostCallback = callback; }

void invoke_host_callback(u32 id, const u8* payload, u32 size) {
  // Without a registered function the callback is passed over. dispatch_pending_host_callback
  // still returns true, so decoding continues behind it.
  if (s_hostCallback != nullptr) s_hostCallback(id, payload, size);
}

bool dispatch_pending_host_callback() {
  if (!s_pendingCallback.pending) return false;
  // The slot is emptied before the call. If the callback leads to more decoding, that finds no
  // pending callback and does not run this one twice.
  const PendingCallback callback = std::exchange(s_pendingCallback, {});
  invoke_host_callback(callback.id, callback.payload, callback.size);
  return true;
}

}  // namespace ochre::gx::fifo
