#include "vod/container.h"

#include <utility>

#include "platform/big_endian.h"
#include "vod/disc_error.h"
#include "vod/sparse_image.h"
#include "vod/wia_image.h"

namespace vod {

DiscImage OpenContainer(std::unique_ptr<ByteSource> file) {
  constexpr u32 kWbfs = 0x57424653, kCiso = 0x4349534F, kWia = 0x57494101, kRvz = 0x52565A01;
  constexpr u32 kGcz = 0x01C00BB1;
  if (file->Size() < 4) throw DiscError(Failure::Damaged, "The disc image is empty");
  switch (LoadBigEndian<u32>(ReadBytes(*file, 0, 4).data())) {
    case kWbfs: return {OpenWbfs(std::move(file))};
    case kCiso: return {OpenCiso(std::move(file))};
    case kWia:
    case kRvz: {
      auto image = std::make_unique<WiaImage>(std::move(file));
      const WiaImage* const wia = image.get();
      return {std::move(image), wia};
    }
    case kGcz:
      throw DiscError(
          Failure::Unsupported,
          "GCZ images can't be read. Convert it to an ISO image and choose the new file");
    default: return {std::move(file)};
  }
}

}  // namespace vod
