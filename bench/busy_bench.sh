#!/usr/bin/env bash
exec "$1/bench/busy_bench" "$2/busy" 2000
