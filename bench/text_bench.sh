#!/usr/bin/env bash
exec "$1/bench/text_bench" "$2/text_bench"
