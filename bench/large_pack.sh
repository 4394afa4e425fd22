#!/usr/bin/env bash
exec "$(dirname "$0")/large_pack.py" "$1" "$2/large_pack"
