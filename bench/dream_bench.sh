#!/usr/bin/env bash
"$1/bench/dream_bench" "$2/dream"
