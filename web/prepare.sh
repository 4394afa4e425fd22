#!/usr/bin/env bash
# Brings node_modules/ up to date with the lock file, and generated/ with the schema in proto/. Only a
# changed lock file needs the network.
set -euo pipefail
cd "$(dirname "$0")"

if ! cmp -s package-lock.json node_modules/.installed.json; then
  npm ci --ignore-scripts --loglevel=error
  cp package-lock.json node_modules/.installed.json
fi

mkdir -p generated
protoc --proto_path=../proto --plugin=node_modules/.bin/protoc-gen-es --es_out=generated \
  --es_opt=target=ts ../proto/kelbrant/v1/*.proto
