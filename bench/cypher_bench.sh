#!/usr/bin/env bash
exec "$1/bench/cypher_bench" "$2/cypher_bench"
