"""The stand-in model server as the providers' own clients see it, and a node without a model."""

import json
import re
import shutil
import subprocess
from unittest import SkipTest

import grpc

from harness import REPOSITORY, ModelServer, Node, check, expect, run

SENTENCE = "This is the stand-in model server, which understands nothing."


@check
def the_official_clients_read_the_stand_in():
    try:
        version = run("node", "--version").decode()
    except FileNotFoundError:
        version = "none"
    if int(re.sub(r"\D", "", version.split(".")[0]) or 0) < 20:
        raise SkipTest(f"the clients need Node.js 20, and this is {version.strip()}")
    shutil.copytree(f"{REPOSITORY}/.ci/checks/model_clients", "clients")
    subprocess.run(["npm", "ci", "--no-audit", "--no-fund", "--silent"], cwd="clients", check=True)
    with ModelServer() as models:
        answers = json.loads(run("node", "ask.mjs", models.url, cwd="clients"))
    expect(answers, {"openai": SENTENCE, "dimensions": [256, 256], "responses": SENTENCE,
                     "anthropic": SENTENCE, "watsonx": SENTENCE})


@check
def a_node_without_a_model_says_so():
    with Node() as node:
        def refusal():
            try:
                node.client.Generate(system="Be brief.", user="Who is Ada?")
            except grpc.RpcError as error:
                expect(error.code(), grpc.StatusCode.FAILED_PRECONDITION)
                return error.details()

        expect(refusal(), "no chat-capable inference profile is configured")
        # A local model never chats, and without its weights it can do nothing at all.
        local = {"profile_id": "local", "backend_kind": "BACKEND_KIND_TENSOR_LOCAL"}
        capabilities = node.client.RegisterProfile(profile=local).profile.capabilities
        expect(capabilities.ListFields(), [])
        expect(refusal(),
               "the configured chat role's profile cannot generate (capabilities.chat=false)")
