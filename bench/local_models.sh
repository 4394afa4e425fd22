#!/usr/bin/env bash
# With Debian's python3-torch installed, it says how long that takes.
"$1/bench/local_models" "$2" "$(nproc)"
if /usr/bin/python3 -c "import torch" 2>/dev/null; then
  exec /usr/bin/python3 -B "$(dirname "$0")/local_models_torch.py" "$(nproc)"
fi
