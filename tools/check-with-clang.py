#!/usr/bin/env python3
"""Has clang read the sources with the build's own flags, for its warnings and its thread-safety
analysis. Nothing is compiled, and ccache remembers the files that have passed. Then looks for `TRY`
behind other members of a braced list: g++ 12 leaks those when the function returns."""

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

# Files that may have such a list; to ask about types takes a second for each.
BRACED_TRY = re.compile(r"(\S|return |[=,(] )\{[^;]*\bTRY\(")
QUERY = """
set output diag
set bind-root false
let Returns stmtExpr(hasDescendant(returnStmt()))
let Works anyOf(hasAnyBody(stmt()), unless(anyOf(isImplicit(), isDefaulted())))
let HasDestructor cxxRecordDecl(has(cxxDestructorDecl(Works)))
let Held expr(hasType(hasUnqualifiedDesugaredType(recordType(hasDeclaration(HasDestructor)))))
match initListExpr(forEach(expr(anyOf(Returns, hasDescendant(Returns))).bind("leaves")), forEach(Held.bind("held")))
"""
BINDING = re.compile(r'^(\S+):(\d+):(\d+): note: "(held|leaves)" binds here$', re.MULTILINE)


def ninja(options, *targets):
    command = ["ninja", "--quiet", "-C", options.build_dir, f"-j{options.jobs}", *targets]
    if subprocess.run(command).returncode != 0:
        sys.exit(1)


def header_target(entry):
    """The ninja target for all that must be generated before this source can be read."""
    return "cmake_object_order_depends_target_" + re.search(r"CMakeFiles/(\S+?)\.dir/", entry["command"])[1]


def leaks(entry, flags):
    """The places where a `TRY` leaks what stands before it."""
    if not BRACED_TRY.search(Path(entry["file"]).read_text()):
        return []
    query = ["clang-query-19", "-f", "/dev/stdin", entry["file"], "--", *flags, "-w"]
    answer = subprocess.run(query, cwd=entry["directory"], input=QUERY, capture_output=True, text=True)
    if answer.returncode != 0:
        return [answer.stderr]
    bindings = [(name, file, int(line), int(column))
                for file, line, column, name in BINDING.findall(answer.stdout)]
    pairs = zip(bindings[::2], bindings[1::2])
    return {f"{file}:{line}: TRY leaks the members before it: take its value first"
            for (_, *held), (_, file, line, column) in pairs if held < [file, line, column]}


def passes(entry):
    words = shlex.split(entry["command"])[1:]
    output = words.index("-o")
    del words[output : output + 2]
    result = subprocess.run(CLANG + words + FLAGS, cwd=entry["directory"], capture_output=True)
    errors = result.stderr.decode()
    if result.returncode == 0:
        errors += "".join(f"{leak}\n" for leak in leaks(entry, words))
    sys.stderr.write(errors)
    sys.stderr.flush()
    return not errors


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
