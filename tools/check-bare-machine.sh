#!/usr/bin/env bash
# Checks that a newcomer gets in: on a Debian 12 with nothing but git and make, `make test` and
# `make run` work in a clone of HEAD, and work again without a network. Needs root and debootstrap.
#
#   [JOBS=N] tools/check-bare-machine.sh TREE
#
# TREE is created if it is missing and is left behind. A second run keeps its packages and its
# compiler cache, and so is much quicker; remove it to start from nothing.
set -euo pipefail
tree=$(realpath -m "${1:?usage: $0 TREE}")
cd "$(dirname "$0")/.."

if [[ ! -e $tree/.bare-machine ]]; then
  if [[ -e $tree ]]; then
    echo "$tree exists and was not made by this script" >&2
    exit 2
  fi
  debootstrap --variant=minbase --include=ca-certificates,git,make bookworm "$tree"
  touch "$tree/.bare-machine"
fi

# The tree reaches its packages the way this machine does.
rm -f "$tree/etc/apt/sources.list"
for path in /etc/{hosts,resolv.conf} /etc/apt/{sources.list,sources.list.d,keyrings,trusted.gpg.d}; do
  [[ ! -e $path ]] || cp --recursive --dereference --parents "$path" "$tree"
done
apt-config dump Acquire | { grep -i '::proxy' || true; } >"$tree/etc/apt/apt.conf.d/99proxy"

rm -rf "$tree/root/kelbrant"
git -c advice.detachedHead=false clone --quiet --no-local . "$tree/root/kelbrant"

# Runs a command in the clone. /proc is mounted in a namespace of its own, and so goes away with it.
inside() {
  unshare --mount --mount-proc="$tree/proc" chroot "$tree" \
    env -i -C /root/kelbrant HOME=/root PATH=/usr/sbin:/usr/bin:/sbin:/bin ${JOBS:+JOBS=$JOBS} "$@"
}

# A new network namespace has its loopback down, which no machine without a network has.
offline() {
  unshare --net bash -c "ip link set lo up && $(declare -p tree; declare -f inside); inside \"\$@\"" - "$@"
}

for enter in inside offline; do
  $enter make test
  page=$($enter make run)
  echo "$page"
  grep -q '^usage: kelbrant' <<<"$page"
done
echo "A bare machine gets in, with a network and then without."
