#!/usr/bin/env bash
# The listening port as outside programs meet it: grpcio, curl, openssl and a slow link.
# Further arguments name the checks to run; by default all of them, side by side.
set -euo pipefail

# Debian's own Python, which is the one that has grpcio.
exec /usr/bin/python3 -B "$(dirname "$0")/port/checks.py" "$1/bench/port_echo" "${@:2}"
