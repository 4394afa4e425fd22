#!/usr/bin/env bash
exec "$1/bench/wire_bench"
