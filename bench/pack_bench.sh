#!/usr/bin/env bash
exec "$1/bench/pack_bench" "$2/pack_bench"
