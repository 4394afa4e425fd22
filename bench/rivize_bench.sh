#!/usr/bin/env bash
exec "$1/bench/rivize_bench" "$2/rivize" 2000000
