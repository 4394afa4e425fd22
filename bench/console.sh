#!/usr/bin/env bash
# Measures how long the browser console takes to respond, in Chromium and with a new node.
set -euo pipefail
repository=$PWD
cd "$2"
addresses=(--listen 127.0.0.1:50061 --ui-listen 127.0.0.1:8061)
"$1/bin/kelbrant" serve --data-dir node "${addresses[@]}" >log 2>&1 &
trap "kill $!" EXIT
until curl -s -o page http://127.0.0.1:8061/; do sleep 0.1; done
node "$repository/web/test/bench.mjs" '{"console": "127.0.0.1:8061", "grpc": "50061"}'
