project_bench(bench_cpu SOURCES cpu.cpp LIBRARIES runtime_calls)
