#!/usr/bin/env bash
# The nodes' own lines would bury the figures, so they are shown only after a failure.
"$1/bench/serving_bench" "$1/bin/kelbrant" "$2" 2>"$2/nodes.log" || { cat "$2/nodes.log" >&2; exit 1; }
