#!/usr/bin/python3 -B
"""Runs the checks of the files beside this one, side by side:

    .ci/checks/run.py BUILD_DIR [FILE | CHECK]...

Debian's own Python has the grpcio that they need.
"""

import glob
import importlib
import os
import re
import signal
import subprocess
import sys
import tempfile
import threading
from concurrent.futures import ThreadPoolExecutor
from unittest import SkipTest

HERE = os.path.dirname(os.path.abspath(__file__))
NOT_CHECKS = ("harness", "run")
TIME_LIMIT = 900  # seconds, against hanging; no check comes near it
SKIPPED = 77  # the status of a check that was skipped


def load_checks():
    """Each check by name, as (file, function, prefix)."""
    import harness
    for path in sorted(glob.glob(os.path.join(HERE, "*.py"))):
        file = os.path.basename(path)[:-len(".py")]
        if file not in NOT_CHECKS:
            importlib.import_module(file)
    # The module tells the file of a check, since files also import each other.
    return {name: (function.__module__, function, prefix)
            for name, (function, prefix) in harness.CHECKS.items()}


def end_with_the_runner():
    """Also if that was killed: nobody else would stop what a check has started."""
    os.read(0, 1)  # returns when the other end of the pipe is closed
    os.killpg(0, signal.SIGKILL)


def run_here(function):
    threading.Thread(target=end_with_the_runner, daemon=True).start()
    with tempfile.TemporaryDirectory() as scratch:
        os.chdir(scratch)
        try:
            function()
        except SkipTest as reason:
            print(reason)
            sys.exit(SKIPPED)
        os.chdir("/")


def run_apart(name, file, prefix):
    """Returns what happened, and what was printed: of a success, the lines that begin with "note"."""
    trial = subprocess.run([*prefix, "true"], capture_output=True, text=True)
    if trial.returncode != 0:
        return "SKIPPED", f"this machine cannot do that: {trial.stderr}"
    with tempfile.TemporaryFile() as output:
        check = subprocess.Popen([*prefix, sys.executable, "-B", __file__, "--here", name],
                                 process_group=0, stdin=subprocess.PIPE, stdout=output,
                                 stderr=output)
        try:
            check.wait(TIME_LIMIT)
        except subprocess.TimeoutExpired:
            os.killpg(check.pid, signal.SIGKILL)
            check.wait()
        output.seek(0)
        printed = output.read().decode(errors="replace")
        if check.returncode == 0:
            return "ok", "".join(re.findall(r"^note: .*\n", printed, re.MULTILINE))
        return "SKIPPED" if check.returncode == SKIPPED else "FAILED", printed


def run_all(checks, wanted):
    chosen = [(name, file, prefix) for name, (file, _, prefix) in checks.items()
              if not wanted or name in wanted or file in wanted]
    # Each starts nodes and clients of its own. On a machine that is too busy, connections are lost.
    with ThreadPoolExecutor(os.cpu_count()) as pool:
        outcomes = pool.map(lambda check: run_apart(*check), chosen)
        failed = not chosen
        for (name, file, _), (outcome, output) in zip(chosen, outcomes):
            print(f"{output}{outcome:7} {file}: {name}", flush=True)
            failed |= outcome == "FAILED"
    return failed


def main():
    if sys.argv[1] == "--here":
        run_here(load_checks()[sys.argv[2]][1])
        return
    os.environ["KELBRANT_BUILD"] = os.path.abspath(sys.argv[1])
    sys.exit(run_all(load_checks(), sys.argv[2:]))


main()
