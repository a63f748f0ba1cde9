project_bench(display_lists_bench
  SOURCES ${CMAKE_CURRENT_LIST_DIR}/display_lists.cpp
  LIBRARIES small_console)
