#!/usr/bin/python3 -B
"""Makes the pictures of the console in docs/ from a real node that knows a story:

    tools/console-picture.py BUILD_DIR
"""

import os
import sys
import tempfile

os.environ["KELBRANT_BUILD"] = os.path.abspath(sys.argv[1])
sys.path.insert(0, os.path.join(os.path.dirname(__file__), "..", ".ci", "checks"))
from harness import REPOSITORY  # noqa: E402; it lets the next find the schema
from console import drive, filled_node  # noqa: E402

with tempfile.TemporaryDirectory() as scratch:
    os.chdir(scratch)
    with filled_node() as node:
        drive("picture", node, folder=f"{REPOSITORY}/docs")
    os.chdir("/")
