kelbrant_bench(local_models CALLS inference/local base_testing)
