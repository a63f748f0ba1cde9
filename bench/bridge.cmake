project_bench(bridge_bench
  SOURCES ${CMAKE_CURRENT_LIST_DIR}/bridge.cpp ${CMAKE_CURRENT_LIST_DIR}/bridge_pacing.cpp
  LIBRARIES small_console)
