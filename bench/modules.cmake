project_bench(bench_modules
  SOURCES ${CMAKE_CURRENT_LIST_DIR}/modules.cpp ${PROJECT_SOURCE_DIR}/sample/tool/module_image.cpp
    ${PROJECT_SOURCE_DIR}/sample/tool/source_file.cpp $<TARGET_OBJECTS:generated_game>
  LIBRARIES runtime_calls runtime_memory runtime_os runtime_interrupts cryptopp::cryptopp fmt::fmt)
target_include_directories(bench_modules PRIVATE ${PROJECT_SOURCE_DIR}/sample)
