kelbrant_bench(port_echo CALLS allocator edge_testing)
