kelbrant_bench(busy_bench CALLS storage base_testing)
