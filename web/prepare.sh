#!/usr/bin/env bash
# Brings node_modules/ up to date with the lock file, and generated/ with the schema in proto/. Only a
# changed lock file needs the network.
#
#   prepare.sh [--all]    with --all also what only tests, checks and formats the console
set -euo pipefail
cd "$(dirname "$0")"

# up_to_date build|all
up_to_date() { cmp -s package-lock.json "node_modules/.$1.json"; }
# install build|all [FLAG]
install() {
  npm ci "${@:2}" --ignore-scripts --prefer-offline --loglevel=error
  cp package-lock.json "node_modules/.$1.json"
}

if [[ ${1:-} == --all ]]; then
  up_to_date all || install all
elif ! up_to_date all && ! up_to_date build; then
  install build --omit=dev
fi

mkdir -p generated
protoc --proto_path=../proto --plugin=node_modules/.bin/protoc-gen-es --es_out=generated \
  --es_opt=target=ts ../proto/kelbrant/v1/*.proto
