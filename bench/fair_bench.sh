#!/usr/bin/env bash
# The node's own lines would bury the figures, so they are shown only after a failure.
"$1/bench/fair_bench" "$1/bin/kelbrant" "$2/fair" 2>"$2/node.log" || { tail -n 100 "$2/node.log" >&2; exit 1; }
