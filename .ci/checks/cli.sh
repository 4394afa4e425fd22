#!/usr/bin/env bash
# The program as a person at a terminal meets it: what it prints, where, and with which status.
set -euo pipefail
kelbrant=$1/bin/kelbrant
scratch=$(mktemp -d)
trap 'rm -rf "$scratch"' EXIT

# expect STATUS STDOUT STDERR WORD...
expect() {
  local status=0
  "$kelbrant" "${@:4}" >"$scratch/out" 2>"$scratch/err" || status=$?
  if [[ $status != "$1" ]] || ! diff <(printf %s "$2") "$scratch/out" ||
    ! diff <(printf %s "$3") "$scratch/err"; then
    echo "kelbrant ${*:4}: not as expected (status $status, expected $1)" >&2
    exit 1
  fi
}

expect_unknown() {
  expect 2 '' "kelbrant: unknown command '$1'. Run \`kelbrant help\` for the command list."$'\n' "${@:2}"
}

help='kelbrant — a distributed, temporal knowledge-graph memory database for AI agents

usage: kelbrant <command> [options]

commands:
  version  Print version information
  help     Print this help, or the help of a given command

Run `kelbrant help <command>` for the usage of a command.
`kelbrant --version` prints the version.
'
expect 0 "$help" ''
for word in help -h --help; do expect 0 "$help" '' $word; done
for word in version -V --version; do expect 0 $'kelbrant 0.1.0\n' '' $word; done
expect 0 $'kelbrant version — Print version information\n\nusage: kelbrant version\n' '' help version

for word in frobnicate -v VERSION --config ''; do expect_unknown "$word" "$word"; done
expect_unknown 'version now' help version now
expect_unknown vers help vers
expect 2 '' $'kelbrant: an argument is not valid UTF-8: "a\xef\xbf\xbd"\n' help $'a\xff'

if "$kelbrant" version >/dev/full 2>/dev/null; then
  echo "kelbrant version: output that could not be written passed for success" >&2
  exit 1
fi
