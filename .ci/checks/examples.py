"""The Python examples of the documentation, each page run in order against a new node."""

import contextlib
import io
import re

from harness import REPOSITORY, Node, check, expect, read
from client import keywords


def run_examples(name):
    page = read(f"{REPOSITORY}/docs/{name}.md").decode()
    examples = re.findall(r"```python\n(.*?)```\n(?:```\n(.*?)```\n)?", page, re.DOTALL)
    expect(len(examples), page.count("```python"))
    with Node() as node:
        names = {}
        for code, expected in examples:
            # The first example connects to the default address.
            code = code.replace("connect()", f"connect({node.address!r})")
            with contextlib.redirect_stdout(io.StringIO()) as printed:
                exec(code, names)
            expect((code, printed.getvalue()), (code, expected))


@check
def the_examples_of_the_memory_page_are_true():
    run_examples("memory")


@check
def the_examples_of_the_search_page_are_true():
    run_examples("search")


@check
def the_examples_of_the_administration_page_are_true():
    run_examples("administration")


@check
def only_questions_lose_the_words_that_ask():
    for text, kept in (("Where does Ada work, and since when?", "Ada work, and since"),
                       ("who", "who"),
                       ("Write him where to come, and when somebody is there", None)):
        expect(keywords(text), kept or text)
