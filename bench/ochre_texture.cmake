project_bench(ochre_texture_bench
  SOURCES ${CMAKE_CURRENT_LIST_DIR}/ochre_texture.cpp
  LIBRARIES ochre_texture)
