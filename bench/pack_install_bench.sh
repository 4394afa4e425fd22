#!/usr/bin/env bash
exec "$1/bench/pack_install_bench" "$2/pack_install"
