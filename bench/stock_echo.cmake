kelbrant_bench(stock_echo CALLS allocator base USES -lgrpc++ -lgrpc -lgpr -labsl_synchronization)
