// Palette objects. Their identity follows the contents, so that converted textures can be kept
// although games set up the same palettes every frame.
#include <xxhash.h>

#include <unordered_map>

#include "gx/gx_texture.h"
#include "ochre/api/register_shadow.h"
#include "ochre/core/log.h"
#include "ochre/core/never_destroyed.h"
#include "ochre/stream/stream_writer.h"

using namespace ochre;
using namespace ochre::gx;

namespace {

constexpr Module Log{"ochre::gx"};

constexpr size_t kMaxIdentities = 8191;
constexpr u32 kLastVersion = 0x7FFFFFFF;
// NextVersion stays within 1 to kLastVersion, so this top bit is free to keep the two kinds of
// version apart.
constexpr u32 kRepointed = 0x80000000;  // versions of repointed objects never equal the others

struct PaletteSource {
  const void* data;
  u32 format;
  u16 count;
  bool operator==(const PaletteSource&) const = default;
};
struct PaletteSourceHash {
  size_t operator()(const PaletteSource& source) const {
    return std::hash<const void*>{}(source.data) * 31 + (source.format << 16 | source.count);
  }
};
// The id stands for a source, that is address, format and count; the version moves on when the
// contents hash differently while the source stays the same.
struct Identity {
  u32 id;
  u32 version;
  u64 contents;
};

NeverDestroyed<std::unordered_map<PaletteSource, Identity, PaletteSourceHash>> s_identities;
// 0 is never given out: it marks an object without identity in GXDestroyTlutObj, and reaching it
// here means that the counter has wrapped.
u32 s_nextId = 1;
u32 s_repointedVersion = 0;

u32 NewId() {
  if (s_nextId == 0) Log.fatal("tlutObj ID overflow");
  return s_nextId++;
}

u32 NextVersion(u32 version) { return version == kLastVersion ? 1 : version + 1; }

Identity Identify(const PaletteSource& source) {
  // An empty palette has nothing to hash. It gets a fresh id each time and is not entered in the
  // table.
  if (source.data == nullptr || source.count == 0) return {NewId(), 1, 0};
  const u64 contents = XXH3_64bits(source.data, source.count * sizeof(u16));
  // The table is emptied as a whole once it holds 8192 entries. Known sources then get new ids,
  // but ids are not reused, so an id still held by an object cannot come to mean another palette.
  // Clearing before the lookup keeps the iterator below valid.
  if (s_identities.value.size() > kMaxIdentities) s_identities.value.clear();
  const auto found = s_identities.value.find(source);
  if (found == s_identities.value.end()) {
    return s_identities.value.emplace(source, Identity{NewId(), 1, contents}).first->second;
  }
  Identity& identity = found->second;
  if (identity.contents != contents) {
    identity.contents = contents;
    identity.version = NextVersion(identity.version);
  }
  return identity;
}

}  // namespace

void GXInitTlutObj(GXTlutObj* object, const void* data, GXTlutFmt format, u16 count) {
  const Identity identity = Identify({data, format, count});
  *object = {
      .tlutReg = u32{format} << 10,
      .loadReg = 0x64000000,
      .count = count,
      .data = reinterpret_cast<u64>(data),
      .format = format,
      .id = identity.id,
      .version = identity.version,
  };
}

// The id, format and count stay as they were, and the new contents are not hashed. The counter is
// shared by all objects, so two objects with one id that are repointed in turn still get different
// versions.
void GXInitTlutObjData(GXTlutObj* object, const void* data) {
  object->data = reinterpret_cast<u64>(data);
  s_repointedVersion = NextVersion(s_repointedVersion);
  object->version = s_repointedVersion | kRepointed;
}

void GXLoadTlut(GXTlutObj* object, u32 name) {
  flush_texture_state();
  fifo::write_bp(object->loadReg);
  // The entry count less one starts at bit 10, and the name supplies bits 0 to 9 and 20 to 23. For
  // 256 entries under name 5 the word is 0x6503FC05.
  fifo::write_bp(0x65000000 | (((object->count - 1u) << 10) & 0xFFFFFF) | (name & 0xF003FF));
  flush_texture_state();

  // The fields must follow in this order. They carry the 64-bit address and the identity, for
  // which the register words above have no room.
  fifo::write_subcommand(fifo::kSubBindTlut);
  fifo::write_u8(u8(name));
  fifo::write_u64(object->data);
  fifo::write_u32(object->format);
  fifo::write_u16(object->count);
  fifo::write_u32(object->id);
  fifo::write_u32(object->version);
}

// Setting the id to 0 makes a second call do nothing. The source stays in s_identities, so setting
// up the same palette again with unchanged contents yields the evicted id and version.
void GXDestroyTlutObj(GXTlutObj* object) {
  if (object->id != 0) {
    fifo::write_subcommand(fifo::kSubEvictTlut);
    fifo::write_u32(object->id);
  }
  object->id = 0;
}
