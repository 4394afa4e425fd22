#!/usr/bin/env bash
# Formats the C++ sources, or with --check only says which are not formatted.
#
#   tools/format.sh [--check] [PATH...]
set -euo pipefail
cd "$(dirname "$0")/.."

mode=(-i)
if [[ ${1:-} == --check ]]; then
  mode=(--dry-run --Werror)
  shift
fi
(($# > 0)) || set -- src bench fuzz

find "$@" \( -name '*.h' -o -name '*.cc' \) -print0 |
  xargs -0 --no-run-if-empty -n 32 -P "$(nproc)" clang-format-19 "${mode[@]}"
