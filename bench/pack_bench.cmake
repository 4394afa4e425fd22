kelbrant_bench(pack_bench CALLS pack/format pack/format_testing)
