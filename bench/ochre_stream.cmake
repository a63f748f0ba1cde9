project_bench(ochre_stream_bench SOURCES ${CMAKE_CURRENT_LIST_DIR}/ochre_stream.cpp LIBRARIES ochre_fake_renderer)
