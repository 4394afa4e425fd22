kelbrant_bench(transport_bench CALLS raft/net_testing)
