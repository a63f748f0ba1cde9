project_bench(ochre_cmpr_bench
  SOURCES ${CMAKE_CURRENT_LIST_DIR}/ochre_cmpr.cpp
  LIBRARIES ochre_test_support ochre_texture)
