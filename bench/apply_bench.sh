#!/usr/bin/env bash
exec "$1/bench/apply_bench" "$2/apply_bench"
