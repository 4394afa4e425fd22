kelbrant_bench(stock_echo CALLS base USES grpc++)
