#!/usr/bin/env bash
exec "$1/bench/store_bench" "$2/store_bench"
