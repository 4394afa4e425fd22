kelbrant_bench(raft_bench CALLS exec/replica_testing)
