kelbrant_bench(enrich_bench CALLS enrich/scheduling exec_testing)
