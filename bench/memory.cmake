project_bench(bench_memory SOURCES memory.cpp LIBRARIES runtime_memory)
