#!/usr/bin/env bash
exec "$1/bench/pack_use_bench" "$2/pack_use"
