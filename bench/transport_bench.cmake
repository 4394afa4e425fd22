kelbrant_bench(transport_bench CALLS meta_testing raft/net_testing)
