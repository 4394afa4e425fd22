#!/usr/bin/env bash
exec "$1/bench/vector_bench" "$2/vector_bench"
