#!/usr/bin/env bash
# The node's own lines would bury the figures, so they are shown only after a failure.
"$1/bench/memory_bench" "$1/bin/kelbrant" "$2" 2>"$2/node.log" || { cat "$2/node.log" >&2; exit 1; }
