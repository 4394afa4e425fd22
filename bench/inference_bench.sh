#!/usr/bin/env bash
exec "$1/bench/inference_bench"
