project_bench(ochre_frame_bench
  SOURCES ${CMAKE_CURRENT_LIST_DIR}/ochre_frame.cpp
  LIBRARIES ochre_test_support)
