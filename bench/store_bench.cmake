kelbrant_bench(store_bench CALLS storage USES libzstd)
file(GLOB workloads CONFIGURE_DEPENDS store/*.cc)
target_sources(store_bench PRIVATE ${workloads})
