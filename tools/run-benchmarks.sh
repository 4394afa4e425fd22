#!/usr/bin/env bash
# Runs every bench/NAME.sh, each with an empty scratch directory. That lies in the build directory,
# because /tmp may be memory, where a sync costs nothing.
#
#   tools/run-benchmarks.sh BUILD_DIR
set -euo pipefail
build_dir=$(realpath "$1")
cd "$(dirname "$0")/.."

scratch=$(mktemp -d "$build_dir/bench-scratch-XXXXXX")
trap 'rm -rf "$scratch"' EXIT

status=0
for script in bench/*.sh; do
  printf '\n== %s\n' "$(basename "$script" .sh)"
  bash "$script" "$build_dir" "$scratch" || { echo "$script failed" >&2; status=1; }
  find "$scratch" -mindepth 1 -delete
done
exit $status
