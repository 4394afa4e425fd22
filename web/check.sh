#!/usr/bin/env bash
# Checks the types and the formatting of the console.
set -euo pipefail
cd "$(dirname "$0")"
./prepare.sh --all
node_modules/.bin/tsc
node_modules/.bin/prettier --check --log-level=warn .
