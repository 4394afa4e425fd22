#!/usr/bin/env bash
exec "$1/bench/model_configuration_bench"
