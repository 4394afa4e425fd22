#!/usr/bin/env python3
"""Writes src/graph/text/unicode_table.inc from the files of the Unicode Character Database.

usage: tools/make-unicode-table.py /usr/share/unicode > src/graph/text/unicode_table.inc

The table decides which terms are stored in the text index. Making it from another version of
Unicode changes them, so that replicas of different builds would differ.
"""

import sys
from pathlib import Path

VERSION = "15.0.0"
CODE_POINTS = 0x110000

# As `WordBreak` and `CharProperties` in unicode.h have them.
WORD_BREAKS = """Other CR LF Newline Extend ZWJ Format Regional_Indicator Katakana Hebrew_Letter
ALetter Single_Quote Double_Quote MidNumLet MidLetter MidNum Numeric ExtendNumLet WSegSpace""".split()
PICTOGRAPHIC, ALPHANUMERIC, CASED, CASE_IGNORABLE = 1 << 5, 1 << 6, 1 << 7, 1 << 8
PROPERTY_BITS = 9


def rows(path):
    for line in path.read_text(encoding="utf-8").splitlines():
        fields = [field.strip() for field in line.split("#")[0].split(";")]
        if len(fields) > 1:
            yield fields


def property_runs(database):
    sources = {
        "auxiliary/WordBreakProperty.txt": {name: n for n, name in enumerate(WORD_BREAKS)},
        "emoji/emoji-data.txt": {"Extended_Pictographic": PICTOGRAPHIC},
        "extracted/DerivedGeneralCategory.txt": dict.fromkeys(["Nd", "Nl", "No"], ALPHANUMERIC),
        "DerivedCoreProperties.txt": {
            "Alphabetic": ALPHANUMERIC,
            "Cased": CASED,
            "Case_Ignorable": CASE_IGNORABLE,
        },
    }
    properties = [0] * CODE_POINTS
    for name, bits in sources.items():
        for span, value, *_ in rows(database / name):
            if value in bits:
                first, _, last = span.partition("..")
                for code_point in range(int(first, 16), int(last or first, 16) + 1):
                    properties[code_point] |= bits[value]
    # The narrow no-break space joins words by the standard, as Mongolian has it before suffixes. But
    # French has it before "?" and between thousands, where others type a blank.
    properties[0x202F] = WORD_BREAKS.index("WSegSpace")
    return [
        f"0x{code_point << PROPERTY_BITS | bits:08x}"
        for code_point, bits in enumerate(properties)
        if code_point == 0 or bits != properties[code_point - 1]
    ]


def lowercase_runs(database):
    runs = []
    for fields in rows(database / "UnicodeData.txt"):
        if not fields[13]:
            continue
        code_point = int(fields[0], 16)
        offset = int(fields[13], 16) - code_point
        if runs:
            first, last, step, run_offset = runs[-1]
            gap = code_point - last
            if offset == run_offset and (gap == step or (first == last and gap == 2)):
                runs[-1] = (first, code_point, gap, offset)
                continue
        runs.append((code_point, code_point, 1, offset))
    return [f"{{0x{first:05x}, 0x{last:05x}, {step}, {by}}}" for first, last, step, by in runs]


def print_array(declaration, items, per_line):
    print(f"\nconstexpr {declaration}[] = {{")
    for at in range(0, len(items), per_line):
        print("    " + ", ".join(items[at : at + per_line]) + ",")
    print("};")


def main():
    database = Path(sys.argv[1])
    if VERSION not in (database / "DerivedCoreProperties.txt").read_text(encoding="utf-8")[:100]:
        sys.exit(f"{database} does not hold Unicode {VERSION}")
    print(f"// Unicode {VERSION}, written by tools/make-unicode-table.py. Not to be edited.")
    print_array("uint32_t kPropertyRuns", property_runs(database), 8)
    print_array("LowercaseRun kLowercaseRuns", lowercase_runs(database), 3)


main()
