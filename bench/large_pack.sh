#!/usr/bin/env bash
set -euo pipefail
protoc --proto_path=proto --python_out="$2" proto/kelbrant/v1/*.proto
PYTHONPATH=$2 exec "$(dirname "$0")/large_pack.py" "$1" "$2/large_pack"
