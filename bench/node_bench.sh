#!/usr/bin/env bash
"$1/bench/node_bench" "$2/node"
