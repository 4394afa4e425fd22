kelbrant_bench(cypher_bench CALLS exec exec_testing)
