kelbrant_bench(vector_bench CALLS index/vector graph_testing)
