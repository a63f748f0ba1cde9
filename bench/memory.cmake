project_bench(bench_memory SOURCES memory.cpp LIBRARIES runtime_cpu runtime_memory)
# The loops are a cycle or two long: by chance of placement alone either could win by a third.
target_compile_options(bench_memory PRIVATE -falign-functions=64 -falign-loops=32)
