#!/usr/bin/env bash
# The program as a person at a terminal meets it: what it prints, where, and with which status.
set -euo pipefail
kelbrant=$1/bin/kelbrant
scratch=$(mktemp -d)
trap 'rm -rf "$scratch"' EXIT

# run STATUS WORD... leaves what was printed in $out and $err.
run() {
  local status=0
  "$kelbrant" "${@:2}" >"$scratch/out" 2>"$scratch/err" || status=$?
  out=$(<"$scratch/out") err=$(<"$scratch/err")
  if [[ $status != "$1" ]]; then
    echo "kelbrant ${*:2}: ended with status $status, expected $1: $err" >&2
    exit 1
  fi
}

# expect TEXT PATTERN
expect() {
  [[ $1 == $2 ]] || { printf 'not as expected:\n%s\n' "$1" >&2; exit 1; }
}

for words in '' help -h --help; do
  run 0 $words
  expect "$out" 'kelbrant — a distributed, *\`kelbrant --version\` prints the version.'
done
for word in version -V --version; do run 0 $word; expect "$out" 'kelbrant 0.1.0'; done
for word in frobnicate -v VERSION --config; do
  run 2 $word
  expect "$out$err" "kelbrant: unknown command '$word'. Run \`kelbrant help\` for the command list."
done
run 2 help vers
run 2 help $'a\xff'
expect "$err" $'kelbrant: an argument is not valid UTF-8: "a\xef\xbf\xbd"'

run 0 help config export
expect "$out" 'kelbrant config export — *'
for words in 'serve --data-dir x --help' 'keygen --out x --help' 'config show -h'; do
  run 0 $words
  expect "$out" 'kelbrant *usage: *'
done
keys=$scratch/keys
for round in 1 2; do
  run 0 keygen --out "$keys"
  expect "$out" "custodian seed   -> $keys/custodian.key (SECRET, 0600)*"
  expect "$(stat -c %a "$keys/custodian.key")" 600
  chmod 644 "$keys/custodian.key"
done
run 0 keygen --out "$scratch/agent" --identity
expect "$(ls "$scratch/agent")" identity.key
did=$(sed -n 's/^did:key: //p' <<<"$out")
run 0 delegate --to "$did" --custodian-key "$keys/custodian.key" --out "$scratch/grant.json"
expect "$err" "delegation for $did over /admin written to $scratch/grant.json"
renew=(delegate --to "$did" --custodian-key "$keys/custodian.key" --out)
chmod 606 "$scratch/grant.json"
ln -s grant.json "$scratch/link.json"
for name in grant link; do
  old=$(<"$scratch/grant.json")
  run 0 "${renew[@]}" "$scratch/$name.json"
  [[ $(<"$scratch/grant.json") != "$old" && $(stat -c %a "$scratch/grant.json") == 606 ]]
done
old=$(<"$scratch/grant.json")
(trap '' XFSZ; ulimit -f 0; run 1 "${renew[@]}" "$scratch/grant.json")  # as on a full disk
[[ $(<"$scratch/grant.json") == "$old" ]]
run 0 delegate --to "$did" --custodian-key <(cat "$keys/custodian.key")
run 1 delegate --to "$did" --custodian-key "$keys/none" --out "$scratch/none.json"
run 2 delegate --to "$did"
expect "$err" 'kelbrant delegate: --custodian-key <file> is required'$'\n\n''kelbrant delegate — *'
run 2 delegate --chain-from <(cat "$scratch/grant.json") --key <(cat "$scratch/agent/identity.key") \
  --to "$did" --expires 7d --out "$scratch/none.json"
expect "$err" 'kelbrant delegate: --to is your own key*'
[[ ! -e $scratch/none.json ]]
run 2 keygen --out
run 1 keygen --out "$scratch/grant.json/keys"
expect "$err" "kelbrant keygen: cannot create key dir $scratch/grant.json/keys: Not a directory"

for words in admin 'admin --help' 'admin wipe --all -h nonsense'; do
  run 0 $words
  expect "$out" 'kelbrant admin*usage: *'
done
run 2 admin --all
expect "$err" "kelbrant admin: unknown subcommand '--all'"$'\n\nkelbrant admin — *'
run 0 admin wipe --all --addr http://nowhere:1
expect "$out" 'DRY RUN — would wipe ALL groups on every owner shard on http://nowhere:1.*'
run 2 'admin wipe'
expect "$err" "kelbrant: unknown command 'admin wipe'. *"

KELBRANT_MEMORY_BUDGET_BYTES=4GB run 1 serve --data-dir "$scratch/grant.json/data" --listen 127.0.0.1:0 --no-ui
expect "$err" '20??-??-??T??:??:??.???Z kelbrant serve: KELBRANT_MEMORY_BUDGET_BYTES: *expects a non-negative integer, got "4GB" — using the default'*
expect "$err" "*opening the store: $scratch/grant.json/data: Not a directory"
KELBRANT_ENRICH_SCHEDULE=eventual run 2 serve --data-dir "$scratch/data" --listen 127.0.0.1:0 --no-ui
expect "$err" '*enrichment scheduler config is invalid: unknown enrichment schedule "eventual" — expected "stream" or "batch"'$'\n''*serve: ?KELBRANT_ENRICH_SCHEDULE=stream*'

run 2 config
expect "$out$err" 'kelbrant config — *'
run 2 config show it
expect "$err" "kelbrant config show: unknown argument 'it'"$'\n\nkelbrant config show — *'
run 2 config export --out
run 1 config export --out "$scratch/missing/file"
expect "$out$err" "kelbrant config export: cannot write $scratch/missing/file: No such file*"
run 0 config export --out "$scratch/config.yaml"
expect "$(<"$scratch/config.yaml")" '# kelbrant configuration reference*'
run 0 manual
expect "$out" '# kelbrant — command reference*'

if "$kelbrant" version >/dev/full 2>/dev/null; then
  echo "kelbrant version: output that could not be written passed for success" >&2
  exit 1
fi
