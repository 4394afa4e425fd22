kelbrant_bench(admin_bench CALLS exec node service_testing)
