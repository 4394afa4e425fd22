#!/usr/bin/env bash
# Builds the console into a folder, and writes the C++ source that compiles its files into the
# program:
#
#   build.sh FOLDER SOURCE_FILE
set -euo pipefail
cd "$(dirname "$0")"
./prepare.sh
node_modules/.bin/vite build --logLevel=warn --outDir="$1"
node tools/embed.mjs "$1" > "$2"
