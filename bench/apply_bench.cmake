kelbrant_bench(apply_bench CALLS graph graph_testing)
