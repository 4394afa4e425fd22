kelbrant_bench(dream_bench CALLS dream/operations exec_testing service_testing USES benchmark::benchmark)
