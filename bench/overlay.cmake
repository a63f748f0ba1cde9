project_bench(overlay_bench
  SOURCES ${CMAKE_CURRENT_LIST_DIR}/overlay.cpp
  LIBRARIES runtime_overlay ochre_test_support)
