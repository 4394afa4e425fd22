kelbrant_bench(hash_bench CALLS base USES libcrypto benchmark::benchmark)
