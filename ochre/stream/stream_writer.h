// Where the graphics library writes its commands: one growing buffer, or the caller's own while a
// display list is being recorded.
//
// Producer thread only. The bytes take effect at the next drain or hand-off (stream_control.h).
#pragma once

#include <bit>
#include <cstring>

#include "ochre/core/never_destroyed.h"
#include "ochre/stream/command_format.h"
#include "ochre/stream/stream_buffer.h"

namespace ochre::gx::fifo {

void init();  // fresh and empty; whatever the decoder knows is forgotten

// ---- Display lists ----
void begin_display_list(void* buffer, u32 size);
// The recorded length, padded with zero bytes to a multiple of 32. A list that did not fit is cut
// off, never misaligned.
u32 end_display_list();
bool in_display_list();

// ---- Bytes ----
const u8* get_buffer_data();
u32 get_buffer_size();
void clear_buffer();             // drops what was not decoded yet
void truncate_buffer(u32 size);  // ... from this position on
void write_data_bulk(const void* bytes, u32 size);

// ---- A draw's header and vertices travel together: nothing is handed over in between ----
bool in_begin();
void set_in_begin(bool open);

// ---- Does the decoder hold the vertex registers that the library last wrote? A called display
// list may have loaded others; then the next setter writes its register even without a change. ----
void mark_vertex_cp_unknown();
bool vertex_cp_unknown_vcd();
bool vertex_cp_unknown_vat(u32 format);
void note_vcd_emitted();
void note_vat_emitted(u32 format);
// Looks through a list that is about to be decoded. True: it may load vertex registers.
bool note_display_list_called(const void* list, u32 size);

namespace detail {
extern NeverDestroyed<StreamBuffer> g_producer;
extern bool g_recording;
void write_slow(const void* bytes, u32 size);  // grows the buffer, or records
}  // namespace detail

inline void write_data(const void* bytes, u32 size) {
  StreamBuffer& buffer = detail::g_producer.value;
  if (detail::g_recording || buffer.capacity - buffer.size < size) {
    detail::write_slow(bytes, size);
    return;
  }
  std::memcpy(buffer.data + buffer.size, bytes, size);
  buffer.size += size;
}

inline void write_u8(u8 value) { write_data(&value, 1); }
inline void write_u16(u16 value) {
  value = __builtin_bswap16(value);
  write_data(&value, 2);
}
inline void write_u32(u32 value) {
  value = __builtin_bswap32(value);
  write_data(&value, 4);
}
inline void write_u64(u64 value) {
  value = __builtin_bswap64(value);
  write_data(&value, 8);
}
inline void write_f32(f32 value) { write_u32(std::bit_cast<u32>(value)); }

// ---- Whole commands ----
inline void write_bp(u32 word) {  // register in the top byte
  write_u8(kOpLoadBp);
  write_u32(word);
}
inline void write_cp(u8 address, u32 value) {
  write_u8(kOpLoadCp);
  write_u8(address);
  write_u32(value);
}
inline void write_xf_header(u16 address, u32 words) {
  write_u8(kOpLoadXf);
  write_u32((words - 1) << 16 | address);
}
inline void write_xf(u16 address, u32 value) {
  write_xf_header(address, 1);
  write_u32(value);
}
inline void write_subcommand(u16 subcommand) {
  write_u8(kOpOchre);
  write_u16(subcommand);
}

}  // namespace ochre::gx::fifo
