kelbrant_bench(pack_use_bench CALLS node pack/install_testing edge_testing)
