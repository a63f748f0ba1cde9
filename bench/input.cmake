project_bench(bench_input
  SOURCES input.cpp
  LIBRARIES runtime_input runtime_config ochre_input ochre_core virtual_gamepad)
