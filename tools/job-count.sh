#!/usr/bin/env bash
# Prints how many compilers this machine can run at once: one a core, if each can have 1.5 GiB.
set -euo pipefail

kib=$(sed -n 's/^MemAvailable: *\([0-9]*\).*/\1/p' /proc/meminfo)
for file in /sys/fs/cgroup/memory.max /sys/fs/cgroup/memory/memory.limit_in_bytes; do
  limit=$(cat "$file" 2>/dev/null || true)
  if [[ $limit =~ ^[0-9]+$ ]] && ((limit / 1024 < kib)); then kib=$((limit / 1024)); fi
done

cores=$(nproc)
jobs=$((kib / (1536 * 1024)))
echo $((jobs < 1 ? 1 : jobs > cores ? cores : jobs))
