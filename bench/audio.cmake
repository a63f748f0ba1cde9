project_bench(bench_audio
  SOURCES ${CMAKE_CURRENT_LIST_DIR}/audio.cpp
  LIBRARIES runtime_audio runtime_memory runtime_interrupts runtime_os runtime_calls)
