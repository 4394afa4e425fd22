kelbrant_bench(stock_echo CALLS allocator base USES grpc++)
