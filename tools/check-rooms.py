#!/usr/bin/env python3
"""Holds every room of src/ to the CALLS of its CMakeLists.txt.

A file may include the headers of its own room, of the rooms it calls, and of those they call in
turn. The exception is edge: whoever speaks to the network says so in its own CALLS. Tests and
their fixtures may also include those of the room's TESTS_CALL.

  tools/check-rooms.py [PATH...]
"""

import posixpath
import re
import sys
from pathlib import Path, PurePosixPath

SRC = Path(__file__).resolve().parent.parent / "src"
NEVER_INHERITED = {"edge"}
INCLUDE = re.compile(r'\s*#\s*include\s*["<]([^">]+)[">]')


def read_calls(keyword):
    """The rooms that each room lists after the keyword, by the room's path under src/."""
    calls = {}
    for cmake_file in SRC.rglob("CMakeLists.txt"):
        text = re.sub(r"#.*", "", cmake_file.read_text())
        listed = re.search(rf"kelbrant_room\([^)]*?\b{keyword}\b([^A-Z)]*)", text)
        calls[cmake_file.parent.relative_to(SRC).as_posix()] = listed[1].split() if listed else []
    return calls


def reachable(room, calls):
    found, waiting = set(), list(calls[room])
    while waiting:
        callee = waiting.pop()
        if callee not in found:
            found.add(callee)
            waiting += calls.get(callee, [])
    return found


def room_of(path, calls):
    """The innermost room around a path under src/. Generated headers have one without being there."""
    folders = PurePosixPath(posixpath.normpath(path)).parents
    return next((str(folder) for folder in folders if str(folder) in calls), None)


def faults_of_calls(calls):
    for room, callees in sorted(calls.items()):
        for unknown in sorted(set(callees) - calls.keys()):
            yield f"src/{room}/CMakeLists.txt: {unknown} is not a room"
        if room in reachable(room, calls):
            yield f"src/{room}/CMakeLists.txt: the calls of {room} lead back to it"


def faults_of_file(file, calls, test_calls):
    name = file.relative_to(SRC).as_posix()
    room = room_of(name, calls)
    if room is None:
        yield f"src/{name}: lies in no room"
        return
    allowed = {None, room, *calls[room], *(reachable(room, calls) - NEVER_INHERITED)}
    if name.endswith("_test.cc") or "/testing/" in name:
        allowed.update(test_calls[room])
    for number, line in enumerate(file.read_text().splitlines(), 1):
        if not (include := INCLUDE.match(line)):
            continue
        header = include[1]
        if '"' in include[0] and (file.parent / header).is_file():
            yield f"src/{name}:{number}: write {header} as a path from src/"
        elif (callee := room_of(header, calls)) not in allowed:
            yield f"src/{name}:{number}: {room} includes {header}, but does not call {callee}"


def main():
    chosen = [Path(path).resolve() for path in sys.argv[1:]] or [SRC]
    calls, test_calls = read_calls("CALLS"), read_calls("TESTS_CALL")
    faults = list(faults_of_calls(calls))
    for file in sorted([*SRC.rglob("*.h"), *SRC.rglob("*.cc")]):
        if any(file.is_relative_to(path) for path in chosen):
            faults += faults_of_file(file, calls, test_calls)
    if faults:
        sys.exit("\n".join(faults))


if __name__ == "__main__":
    main()
