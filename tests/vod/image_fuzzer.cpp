// The fuzzing driver's way in. `image_fuzzer <folder>`: the first run fills an empty folder with
// one small image of each form.
#include <filesystem>
#include <fstream>

#include "sample/tool/disc_image.h"
#include "tests/vod/disc_images.h"
#include "tests/vod/image_fuzz.h"

extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
  if (*argc < 2 || !std::filesystem::is_directory((*argv)[1]) ||
      !std::filesystem::is_empty((*argv)[1]))
    return 0;
  const DiscFile files[] = {{"a", {1, 2, 3}}};
  const disc_images::Bytes plain = BuildDiscImage(files);
  const disc_images::Bytes hashed = disc_images::Pressed(plain, false);
  const disc_images::Bytes images[] = {
      plain,
      disc_images::Wbfs(plain),
      disc_images::Ciso(plain),
      disc_images::Wia(plain, nullptr, {}),
      disc_images::Wia(plain, &hashed, {}),
      disc_images::Wia(plain, &hashed, {.rvz = true, .chunkSize = 0x20000, .packed = true}),
  };
  int number = 0;
  for (const disc_images::Bytes& image : images) {
    const std::vector<u8> input = DescribeImage(image);
    std::ofstream file(std::filesystem::path((*argv)[1]) / ("form" + std::to_string(number++)),
                       std::ios::binary);
    file.write(reinterpret_cast<const char*>(input.data()),
               static_cast<std::streamsize>(input.size()));
  }
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
  TryImage({data, size});
  return 0;
}
