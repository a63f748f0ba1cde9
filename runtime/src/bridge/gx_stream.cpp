/*
 * Carries typed records through the renderer's stream as an id and raw bytes. Send puts the bytes
 * in; once Install has registered Dispatch, it looks the id up in a table built at compile time
 * and hands a rebuilt record to the matching Perform. An id or a size that doesn't fit throws.
 */
#include "bridge/gx_stream.h"

#include <cstring>
#include <stdexcept>
#include <string>

#include "ochre.h"

namespace KelvaneGxStream {
namespace {

struct Callback {
  u32 id;
  u32 size;
  void (*run)(const u8* payload);
};

template <typename Record>
constexpr Callback CallbackFor() {
  return {Record::kId, sizeof(Record), [](const u8* payload) {
            Record record;  // the stream aligns nothing
            std::memcpy(&record, payload, sizeof record);
            Perform(record);
          }};
}

constexpr Callback kCallbacks[] = {CallbackFor<PeToken>(),  CallbackFor<TexBind>(),
                                   CallbackFor<TlutLoad>(), CallbackFor<BindPalettes>(),
                                   CallbackFor<TexCopy>(),  CallbackFor<XfbCopy>()};

void Dispatch(u32 id, const u8* payload, u32 size) {
  for (const Callback& callback : kCallbacks) {
    if (callback.id != id) continue;
    // The callback copies sizeof(Record) bytes without seeing the size, so a shorter payload would
    // be read past its end.
    if (size != callback.size) {
      throw std::runtime_error("Kelvane GX stream callback payload size mismatch");
    }
    return callback.run(payload);
  }
  throw std::runtime_error("Unknown Kelvane GX stream callback id " + std::to_string(id));
}

}  // namespace

void Install() { ochre_set_stream_callback(Dispatch); }

void Send(u32 id, const void* record, u32 size) {
  ochre_stream_host_callback(id, static_cast<const u8*>(record), size);
}

}  // namespace KelvaneGxStream
