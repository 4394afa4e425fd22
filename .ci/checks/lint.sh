#!/usr/bin/env bash
# Tests that the lint finds the mistakes that it is for, on a tiny project with our tools.
set -euo pipefail
cd "$(dirname "$0")/../.."
project=$(mktemp -d)
trap 'rm -rf "$project"' EXIT

cp --recursive --parents .clang-format CMakeLists.txt CMakePresets.json Makefile packages.txt cmake \
  tools fuzz/CMakeLists.txt src/base/threads/mutex.h "$project"
cd "$project"
mkdir bench web
touch {bench,web}/CMakeLists.txt

room() {
  mkdir -p "src/$1"
  echo "kelbrant_room(CALLS ${*:2})" >"src/$1/CMakeLists.txt"
  touch "src/$1/door.h"
}
room base
room wire base
room edge wire
room raft edge
room raft/core base
room exec raft

# lint_says VERDICT FILE CONTENT
lint_says() {
  printf '%s\n' "$3" >"src/$2"
  local output verdict=passes
  output=$(make lint PATHS=src 2>&1) || verdict=$output
  rm "src/$2"
  if [[ $verdict != *"$1"* ]]; then
    printf 'for %s, expected "%s" of the lint, but it said:\n%s\n' "$2" "$1" "$output" >&2
    exit 1
  fi
}

counter='#include "base/threads/mutex.h"

kelbrant::Mutex mutex;
int count GUARDED_BY(mutex);

int read_count() {
  kelbrant::MutexLock lock(mutex);
  return count;
}'
echo "$counter" >src/base/counter.cc
leak='struct Held {
  ~Held();
};
struct Both {
  Held held;
  int size;
};

#define TRY(x)        \
  ({                  \
    if (!x) return 0; \
    x;                \
  })
int size_of(int x) {
  const Both both{{}, TRY(x)};
  return both.size;
}'

lint_says passes exec/a.cc '#include "wire/door.h"'
lint_says 'requires holding mutex' base/a.cc "${counter/kelbrant::MutexLock lock(mutex);/++count;}"
lint_says 'TRY leaks' base/a.cc "$leak"
lint_says 'does not call wire' base/a.h '#include "wire/pb/generated.h"'
lint_says 'does not call edge' exec/a.h '#include "edge/door.h"'
lint_says 'does not call raft' raft/core/a.h '#include "raft/door.h"'
lint_says 'as a path from src/' base/a.h '#include "../wire/door.h"'
lint_says 'clang-formatted' base/a.h 'int  x;'
