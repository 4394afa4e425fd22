kelbrant_bench(admin_bench CALLS exec base_testing)
