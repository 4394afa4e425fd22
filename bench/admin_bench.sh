#!/usr/bin/env bash
exec "$1/bench/admin_bench" "$2/admin_bench"
