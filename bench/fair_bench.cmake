kelbrant_bench(fair_bench CALLS node pack/format_testing inference wire/client edge base_testing)
add_dependencies(fair_bench kelbrant)
