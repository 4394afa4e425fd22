#!/usr/bin/env bash
# The members' own lines would bury the figures, so they are shown only after a failure.
"$1/bench/raft_bench" "$2/raft" 2>"$2/members.log" || { cat "$2/members.log" >&2; exit 1; }
