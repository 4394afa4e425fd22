kelbrant_bench(memory_bench CALLS edge inference wire/client base_testing)
add_dependencies(memory_bench kelbrant)
