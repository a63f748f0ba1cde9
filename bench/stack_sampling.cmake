project_bench(bench_stack_sampling
  SOURCES ${CMAKE_CURRENT_LIST_DIR}/stack_sampling.cpp
  LIBRARIES platform)
