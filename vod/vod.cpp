#include "vod/vod.h"

#include <algorithm>
#include <string>

#include "vod/container.h"
#include "vod/disc_error.h"
#include "vod/read_ahead.h"

struct VodDisc {
  explicit VodDisc(std::unique_ptr<vod::ByteSource> partition) : reader(std::move(partition)) {
    reader.Read(0, id);
  }

  vod::ReadAhead reader;
  std::array<u8, 8> id;
};

namespace {

thread_local std::string t_lastError;

VodStatus StatusOf(vod::Failure failure) {
  switch (failure) {
    case vod::Failure::Unreadable: return VOD_UNREADABLE;
    case vod::Failure::Damaged: return VOD_DAMAGED;
    case vod::Failure::Unsupported: return VOD_UNSUPPORTED;
    case vod::Failure::KeyMissing: return VOD_KEY_MISSING;
    case vod::Failure::KeyWrong: return VOD_KEY_WRONG;
  }
  return VOD_UNREADABLE;
}

template <typename Call>
VodStatus Guarded(Call call) {
  try {
    call();
    return VOD_OK;
  } catch (const vod::DiscError& error) {
    t_lastError = error.what();
    return StatusOf(error.failure);
  } catch (const std::exception& error) {
    t_lastError = std::string("The disc image can't be read: ") + error.what();
    return VOD_UNREADABLE;
  }
}

}  // namespace

VodStatus vod_open(const char* path, const uint8_t* common_key, VodDisc** disc) {
  *disc = nullptr;
  return Guarded([&] {
    std::optional<vod::AesKey> key;
    if (common_key) std::copy_n(common_key, key.emplace().size(), key->begin());
    const std::u8string name(reinterpret_cast<const char8_t*>(path));
    *disc = new VodDisc(vod::OpenGamePartition(vod::OpenContainer(vod::OpenSplitFile(name)), key));
  });
}

void vod_close(VodDisc* disc) { delete disc; }

void vod_disc_id(const VodDisc* disc, uint8_t id[8]) { std::ranges::copy(disc->id, id); }

uint64_t vod_size(const VodDisc* disc) { return disc->reader.Size(); }

VodStatus vod_read(VodDisc* disc, uint64_t offset, void* out, uint64_t length) {
  return Guarded([&] { disc->reader.Read(offset, {static_cast<u8*>(out), length}); });
}

const char* vod_last_error() { return t_lastError.c_str(); }
