#!/usr/bin/env python3
"""Has clang read the sources with the build's own flags, for its warnings and its thread-safety
analysis. Nothing is compiled, and ccache remembers the files that have passed."""

import argparse
import json
import re
import shlex
import shutil
import subprocess
import sys
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

# Debian's default, clang 14, finds no std::expected in the library of g++ 12.
CLANG = [*filter(shutil.which, ["ccache"]), "clang++-19"]
FLAGS = ["-fsyntax-only", "-Wthread-safety", "-Werror", "-Wno-unknown-warning-option"]
# std::stable_sort of g++ 12 calls a function that its own library marks as deprecated.
FLAGS += ["-Wno-deprecated-declarations"]


def ninja(options, *targets):
    command = ["ninja", "--quiet", "-C", options.build_dir, f"-j{options.jobs}", *targets]
    if subprocess.run(command).returncode != 0:
        sys.exit(1)


def header_target(entry):
    """The ninja target for all that must be generated before this source can be read."""
    return "cmake_object_order_depends_target_" + re.search(r"CMakeFiles/(\S+?)\.dir/", entry["command"])[1]


def passes(entry):
    words = shlex.split(entry["command"])[1:]
    output = words.index("-o")
    del words[output : output + 2]
    result = subprocess.run(CLANG + words + FLAGS, cwd=entry["directory"], capture_output=True)
    sys.stderr.buffer.write(result.stderr)
    sys.stderr.buffer.flush()
    return result.returncode == 0


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("--build-dir", type=Path, required=True)
    parser.add_argument("--jobs", type=int, required=True)
    parser.add_argument("paths", nargs="*", type=Path, default=[Path("src"), Path("bench")])
    options = parser.parse_args()

    ninja(options, "build.ninja")
    entries = [
        entry
        for entry in json.loads((options.build_dir / "compile_commands.json").read_text())
        if any(Path(entry["file"]).resolve().is_relative_to(path.resolve()) for path in options.paths)
    ]
    if not entries:
        sys.exit("the build compiles nothing under these paths")
    ninja(options, *{header_target(entry) for entry in entries})
    with ThreadPoolExecutor(options.jobs) as pool:
        failed = list(pool.map(passes, entries)).count(False)
    if failed:
        sys.exit(f"clang objects to {failed} of {len(entries)} files")
    print(f"clang accepts all {len(entries)} files")


if __name__ == "__main__":
    main()
