find_package(Boost REQUIRED CONFIG COMPONENTS context)  # the yardstick, and nothing else
project_bench(bench_os
  SOURCES ${CMAKE_CURRENT_LIST_DIR}/os.cpp
  LIBRARIES runtime_interrupts runtime_os runtime_calls platform Boost::context)
