kelbrant_bench(store_bench CALLS graph graph_testing USES libzstd)
file(GLOB workloads CONFIGURE_DEPENDS store/*.cc)
target_sources(store_bench PRIVATE ${workloads})
