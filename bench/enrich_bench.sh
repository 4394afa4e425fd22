#!/usr/bin/env bash
"$1/bench/enrich_bench" "$2/enrich"
