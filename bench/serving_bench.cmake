kelbrant_bench(serving_bench CALLS edge wire/client base_testing)
add_dependencies(serving_bench kelbrant)
