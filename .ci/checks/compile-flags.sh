#!/usr/bin/env bash
# Replicas compare floating-point results, so no file may be compiled with fused multiply-adds.
set -euo pipefail

commands=$(grep '"command":' "$1/compile_commands.json")
if grep -v -e ' -ffp-contract=off ' <<<"$commands" ||
  grep -E -e ' -(ffp-contract=(on|fast)|ffast-math|Ofast) ' <<<"$commands"; then
  echo "the commands above may contract floating-point expressions" >&2
  exit 1
fi
