#!/usr/bin/python3 -B
"""Runs the checks of the files beside this one, side by side:

    .ci/checks/run.py BUILD_DIR [FILE | CHECK]...

Debian's own Python has the grpcio that they need.
"""

import glob
import importlib
import os
import signal
import subprocess
import sys
import tempfile
import time

HERE = os.path.dirname(os.path.abspath(__file__))
NOT_CHECKS = ("harness", "run")
TIME_LIMIT = 300  # against hanging; no check comes near it


def load_checks():
    """Each check by name, as (file, function, prefix)."""
    import harness
    checks = {}
    for path in sorted(glob.glob(os.path.join(HERE, "*.py"))):
        file = os.path.basename(path)[:-len(".py")]
        if file in NOT_CHECKS:
            continue
        harness.CHECKS.clear()
        importlib.import_module(file)
        for name, (function, prefix) in harness.CHECKS.items():
            checks[name] = (file, function, prefix)
    return checks


def run_here(function):
    with tempfile.TemporaryDirectory() as scratch:
        os.chdir(scratch)
        function()
        os.chdir("/")


def run_all(checks, wanted):
    deadline = time.monotonic() + TIME_LIMIT
    running = {}
    for name, (file, _, prefix) in checks.items():
        if wanted and name not in wanted and file not in wanted:
            continue
        trial = subprocess.run([*prefix, "true"], capture_output=True, text=True)
        if trial.returncode != 0:
            print(f"SKIPPED {file}: {name}: this machine cannot do that: {trial.stderr.strip()}")
            continue
        command = [*prefix, sys.executable, "-B", __file__, "--here", name]
        running[f"{file}: {name}"] = subprocess.Popen(command, process_group=0)
    failed = not running
    for name, process in running.items():
        try:
            process.wait(max(deadline - time.monotonic(), 0))
        except subprocess.TimeoutExpired:
            os.killpg(process.pid, signal.SIGKILL)
            process.wait()
        print("ok     " if process.returncode == 0 else "FAILED ", name, flush=True)
        failed |= process.returncode != 0
    return failed


def main():
    if sys.argv[1] == "--here":
        run_here(load_checks()[sys.argv[2]][1])
        return
    os.environ["KELBRANT_BUILD"] = os.path.abspath(sys.argv[1])
    repository = os.path.join(HERE, "..", "..")
    schema = glob.glob("proto/kelbrant/v1/*.proto", root_dir=repository)
    subprocess.run(["protoc", "--proto_path=proto", "--python_out=examples", *schema],
                   cwd=repository, check=True)
    sys.exit(run_all(load_checks(), sys.argv[2:]))


main()
