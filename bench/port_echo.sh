#!/usr/bin/env bash
# Calls a second through the port and through the stock gRPC server, in turn, under h2load.
set -euo pipefail
bench=$1/bench
cd "$2"

openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=localhost \
  -keyout key.pem -out cert.pem 2>/dev/null
{ printf '\0\0\0\0\144'; head -c 100 /dev/zero; } >small
{ printf '\0\0\20\0\0'; head -c 1048576 /dev/zero; } >large

# rate SCHEME METHOD BODY 'H2LOAD OPTIONS' SERVER...
rate() {
  local address
  exec 3< <(exec "${@:5}")
  trap "kill $!" EXIT
  read -r _ _ address <&3
  # A refusal has no body, so what came back shows whether the calls were really echoed.
  h2load $4 --warm-up-time=300ms -D2 -d "$3" -H 'content-type: application/grpc' -H 'te: trailers' \
    "$1://$address/kelbrant.v1.PortTest/$2" | tr -d '()' | awk -v size="$(stat -c %s "$3")" '
      /^finished in/ { rate = $4 }
      /^requests:/ { calls = $8; failed = $10 }
      /^traffic:/ { data = $(NF - 1) }
      END { if (failed > 0 || calls == 0 || data < 0.95 * calls * size) exit 1; printf "%d", rate }'
}

# compare TITLE GOAL SCHEME METHOD BODY 'H2LOAD OPTIONS'
compare() {
  local ours stock our_tls=() stock_tls=()
  if [[ $3 == https ]]; then
    our_tls=(--cert cert.pem --key key.pem)
    stock_tls=(cert.pem key.pem)
  fi
  ours=$(rate "${@:3}" "$bench/port_echo" 127.0.0.1:0 "${our_tls[@]}")
  stock=$(rate "${@:3}" "$bench/stock_echo" 127.0.0.1:0 "${stock_tls[@]}")
  awk "BEGIN { printf \"%-34s %9d %9d %7.2f %5s\n\", \"$1\", $ours, $stock, $ours / $stock, $2 }"
}

printf '%-34s %9s %9s %7s %5s\n' workload port/s stock/s ratio goal
compare 'Echo, 100 bytes' 4 http Echo small '-t4 -c16 -m16'
compare 'Echo, 100 bytes, TLS' 3 https Echo small '-t4 -c16 -m16'
compare 'EchoPooled, 100 bytes' 1.5 http EchoPooled small '-t4 -c16 -m16'
compare 'Echo, 100 bytes, one at a time' 3 http Echo small '-t1 -c1 -m1'
compare 'Echo, 1 MiB' 1 http Echo large '-t4 -c8 -m4 -w22 -W25'
