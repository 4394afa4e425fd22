#!/usr/bin/env bash
"$1/bench/authz_bench" "$2/authz"
