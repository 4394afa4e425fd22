#!/usr/bin/python3 -B
"""Makes the README's picture of the console from a real node that knows a story:

    tools/console-picture.py BUILD_DIR docs/console.png
"""

import os
import sys
import tempfile

build, file = map(os.path.abspath, sys.argv[1:])
os.environ["KELBRANT_BUILD"] = build
sys.path.insert(0, os.path.join(os.path.dirname(__file__), "..", ".ci", "checks"))
from console import drive, filled_node  # noqa: E402

with tempfile.TemporaryDirectory() as scratch:
    os.chdir(scratch)
    with filled_node() as node:
        drive("picture", node, file=file)
    os.chdir("/")
