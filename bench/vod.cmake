project_bench(bench_vod
  SOURCES vod.cpp ${PROJECT_SOURCE_DIR}/tests/vod/disc_images.cpp ${PROJECT_SOURCE_DIR}/sample/tool/disc_image.cpp
  LIBRARIES vod platform OpenSSL::Crypto)
target_include_directories(bench_vod PRIVATE ${PROJECT_SOURCE_DIR}/sample)
