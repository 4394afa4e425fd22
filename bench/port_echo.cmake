kelbrant_bench(port_echo CALLS edge_testing)
