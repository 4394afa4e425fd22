kelbrant_bench(rivize_bench CALLS rivize base_testing)
