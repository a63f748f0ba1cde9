/*
 * Collects command bytes in one global buffer, or in the caller's memory while a display list is
 * recorded, and tracks which vertex registers must be written again. The inline write_data handles
 * bytes that fit the global buffer; write_slow takes over for growth and recording. The unknown
 * flags start out set, are cleared by the note functions once a register goes into the global
 * buffer, and are set again when bytes are dropped or a called list may load vertex registers.
 */
#include "ochre/stream/stream_writer.h"

#include <algorithm>
#include <new>

#include "ochre/stream/decoder.h"

namespace ochre::gx::fifo {

void StreamBuffer::Reserve(u64 bytes) {
  if (bytes <= capacity) return;
  // When realloc fails, the old block stays valid and owned by `data`, so the buffer is unchanged
  // after the throw. Capacity is 32 bits wide, hence the refusal of larger requests.
  void* block = bytes <= UINT32_MAX ? std::realloc(data, bytes) : nullptr;
  if (block == nullptr) throw std::bad_alloc();
  data = static_cast<u8*>(block);
  capacity = u32(bytes);
}

void StreamBuffer::Append(const void* bytes, u32 count) {
  if (count == 0) return;
  const u64 needed = u64{size} + count;
  // Doubling keeps repeated small appends cheap: 65000 bytes of 65536 plus 1000 grow to 131072. If
  // the need exceeds the double, as with 200000 more bytes, exactly the 265000 needed are
  // reserved.
  if (needed > capacity) Reserve(std::max(std::min<u64>(u64{capacity} * 2, UINT32_MAX), needed));
  std::memcpy(data + size, bytes, count);
  size += count;
}

namespace detail {
NeverDestroyed<StreamBuffer> g_producer;
bool g_recording = false;
}  // namespace detail

namespace {

constexpr u32 kInitialCapacity = 64 * 1024;
constexpr u32 kListAlignment = 32;

struct DisplayList {
  u8* buffer = nullptr;
  u32 size = 0;
  u32 position = 0;
  bool full = false;  // something did not fit: what follows would be misread without it
};

DisplayList s_list;
bool s_inBegin = false;
bool s_vcdUnknown = true;
u8 s_vatUnknown = 0xFF;  // a bit for each vertex format

// 0: a command that may change the vertex registers, or whose length is not known here.
u32 HarmlessCommandLength(const u8* command, u32 available) {
  const u8 opcode = command[0];
  if (opcode == kOpLoadBp) return 5;
  switch (opcode & kOpcodeMask) {
    // Another byte that merely masks to the same opcode counts as unknown and ends the walk.
    case kOpNop: return opcode == kOpNop ? 1 : 0;
    case kOpInvalidateVertexCache: return 1;
    case kOpLoadCp: {
      if (available < 2) return 0;
      const u8 address = command[1];
      return address >= kCpVertexDescriptorLow && address < kCpArrayBase ? 0 : 6;
    }
    // The header stores the word count minus one: 12 words give 9 + 4 * 11 = 53 bytes, which is
    // the opcode, four header bytes and 48 of data.
    case kOpLoadXf: return available < 5 ? 0 : 9 + 4 * (u32{command[1]} << 8 | command[2]);
    case kOpLoadIndexedXfA:
    case kOpLoadIndexedXfB:
    case kOpLoadIndexedXfC:
    case kOpLoadIndexedXfD: return 5;
    case kOpCallDisplayList: return 9;
    default: return 0;
  }
}

}  // namespace

void init() {
  reset_cp_register_cache();
  mark_vertex_cp_unknown();
  detail::g_producer.value = StreamBuffer(kInitialCapacity);
  detail::g_recording = false;
  s_list = {};
  s_inBegin = false;
}

void begin_display_list(void* buffer, u32 size) {
  s_list = {.buffer = static_cast<u8*>(buffer), .size = size};
  detail::g_recording = true;
}

u32 end_display_list() {
  detail::g_recording = false;
  // Rounds up to the alignment: position 45 becomes 64, and bytes 45 to 63 are zeroed below if the
  // buffer reaches that far.
  const u32 length = (s_list.position + kListAlignment - 1) & ~(kListAlignment - 1);
  const u32 end = std::min(length, s_list.size);
  if (end > s_list.position) std::memset(s_list.buffer + s_list.position, 0, end - s_list.position);
  s_list = {};
  return length;
}

bool in_display_list() { return detail::g_recording; }

const u8* get_buffer_data() { return detail::g_producer.value.data; }
u32 get_buffer_size() { return detail::g_producer.value.size; }

void clear_buffer() { truncate_buffer(0); }

void truncate_buffer(u32 size) {
  StreamBuffer& buffer = detail::g_producer.value;
  if (buffer.size <= size) return;
  buffer.size = size;
  // The dropped bytes may have been the layout that the library believes the decoder has.
  mark_vertex_cp_unknown();
}

void write_data_bulk(const void* bytes, u32 size) { write_data(bytes, size); }

bool in_begin() { return s_inBegin; }
void set_in_begin(bool open) { s_inBegin = open; }

void mark_vertex_cp_unknown() {
  s_vcdUnknown = true;
  s_vatUnknown = 0xFF;
}

bool vertex_cp_unknown_vcd() { return s_vcdUnknown; }
bool vertex_cp_unknown_vat(u32 format) { return format < 8 && (s_vatUnknown >> format & 1); }

// What goes into a display list does not reach the decoder now.
void note_vcd_emitted() {
  if (!detail::g_recording) s_vcdUnknown = false;
}
void note_vat_emitted(u32 format) {
  if (!detail::g_recording && format < 8) s_vatUnknown &= ~(1u << format);
}

bool note_display_list_called(const void* list, u32 size) {
  const u8* bytes = static_cast<const u8*>(list);
  u32 position = 0;
  while (position < size) {
    const u32 length = HarmlessCommandLength(bytes + position, size - position);
    // A command cut off by the end of the list is treated like an unknown one. A needless mark
    // only costs a repeated register write; a missed one would leave vertices decoded with the
    // wrong layout.
    if (length == 0 || length > size - position) {
      mark_vertex_cp_unknown();
      return true;
    }
    position += length;
  }
  return false;
}

void detail::write_slow(const void* bytes, u32 size) {
  if (!g_recording) {
    g_producer.value.Append(bytes, size);
    return;
  }
  if (s_list.full || s_list.size - s_list.position < size) {
    s_list.full = true;
    return;
  }
  std::memcpy(s_list.buffer + s_list.position, bytes, size);
  s_list.position += size;
}

}  // namespace ochre::gx::fifo
