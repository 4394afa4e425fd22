#!/usr/bin/env bash
# The nodes' own lines would bury the figures, so they are shown only after a failure.
"$1/bench/cluster_bench" "$2/cluster" 2>"$2/cluster.log" || { cat "$2/cluster.log" >&2; exit 1; }
