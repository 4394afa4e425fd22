#!/usr/bin/env bash
# Runs the programs bench/NAME_bench.cc and the scripts bench/NAME.sh, each with an empty scratch
# directory. That lies in the build directory, because /tmp may be memory, where a sync costs nothing.
#
#   tools/run-benchmarks.sh BUILD_DIR [NAME...]
set -euo pipefail
build_dir=$(realpath "$1")
cd "$(dirname "$0")/.."
shift
(($# > 0)) || set -- $(ls bench | sed -nE 's/(_bench\.cc|\.sh)$//p')

scratch=$(mktemp -d "$build_dir/bench-scratch-XXXXXX")
trap 'rm -rf "$scratch"' EXIT

# The nodes' own lines would bury the figures, so they are shown only after a failure.
run() {
  if [[ -e bench/$1.sh ]]; then
    bash "bench/$1.sh" "$build_dir" "$scratch"
  else
    "$build_dir/bench/$1_bench" "$scratch/$1" 2>"$scratch/log" || { tail -n 100 "$scratch/log" >&2; return 1; }
  fi
}

status=0
for name; do
  printf '\n== %s\n' "$name"
  run "$name" || { echo "$name failed" >&2; status=1; }
  find "$scratch" -mindepth 1 -delete
done
exit $status
