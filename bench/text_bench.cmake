kelbrant_bench(text_bench CALLS index/text graph_testing)
