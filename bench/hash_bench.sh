#!/usr/bin/env bash
exec "$1/bench/hash_bench"
