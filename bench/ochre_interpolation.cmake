project_bench(ochre_interpolation_bench
  SOURCES ${CMAKE_CURRENT_LIST_DIR}/ochre_interpolation.cpp
  LIBRARIES ochre_interpolation)
