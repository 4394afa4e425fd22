#!/usr/bin/env bash
exec "$1/bench/search_bench" "$2/search_bench" "$1/bin/kelbrant"
