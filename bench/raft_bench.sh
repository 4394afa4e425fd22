#!/usr/bin/env bash
exec "$1/bench/raft_bench" "$2/raft"
