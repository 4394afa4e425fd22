"""Giving a running cluster its language models, and what it does with the key."""

import itertools
import os

import grpc

from harness import (Cluster, ModelServer, Node, accepts, check, configure, configure_provider,
                     eventually, expect, read)

SENTENCE = "This is the stand-in model server, which understands nothing."


def answer(node):
    """Of the configured model; nothing while there is none."""
    try:
        return node.client.Generate(user="What are you?").text
    except grpc.RpcError as error:
        expect(error.code(), grpc.StatusCode.FAILED_PRECONDITION)


@check
def a_configured_model_stays_and_is_counted():
    with ModelServer() as models, Node() as node:
        expect(configure(node, models), f"The model says: {SENTENCE}\n")
        node.kill()
        node.start()
        expect(answer(node), SENTENCE)
        (row,) = [row for row in node.client.GetLlmUsage().rows if row.kind == "chat"]
        expect((row.model, row.calls, row.errors), ("stand-in-chat", 1, 0))


@check
def a_refused_question_shows_in_the_log():
    with ModelServer() as models, Node() as node:
        configure(node, models)
        models.script({"route": "chat", "status": 402, "body": "no credit"})
        assert not accepts(node.client.Generate, user="What are you?")
        # Errors are kept although nobody has switched the capture on.
        failures = {"text": "llm chat failed"}
        (event,) = eventually(lambda: node.client.GetLogs(filter=failures).events)
        assert "stand-in-chat" in event.title and "no credit" in event.error, event


@check
def a_stored_key_reaches_its_provider_alone():
    key = "sk-c0ffee-and-cake"
    with Node() as node, ModelServer() as models, ModelServer("--dimensions", "4") as others:
        chosen = models.url, "stand-in-chat", "stand-in-embed"
        configure_provider(node, *chosen, key=key)
        configured = node.client.GetLlmConfig()
        expect(models.requests()[-1]["headers"]["authorization"], f"Bearer {key}")
        # Once more changes nothing, and needs no key.
        expect(configure_provider(node, *chosen), f"The model says: {SENTENCE}\n")
        expect(node.client.GetLlmConfig(), configured)

        for folder, _, files in os.walk(node.data_dir):
            for file in files:
                assert key.encode() not in read(f"{folder}/{file}"), f"{folder}/{file} has the key"
        assert key not in node.output() + str(configured)

        # The key is not sent to another server. Vectors of another length must be confirmed.
        moved = others.url, *chosen[1:]
        configure_provider(node, *moved, status=1)
        expect(node.client.GetLlmConfig(), configured)
        configure_provider(node, *moved, "--reembed")
        asked = others.requests()
        assert asked and all("authorization" not in request["headers"] for request in asked), asked


@check
def every_node_uses_what_one_is_told():
    with Cluster(3) as cluster, ModelServer() as models:
        configure_provider(cluster.nodes[1], models.url, "stand-in-chat", "stand-in-embed", key="key")
        for node in cluster.nodes:
            expect(eventually(lambda: answer(node)), SENTENCE)


@check
def a_subscription_signs_in_for_every_node():
    with ModelServer("--ca", "ca.pem") as issuer, \
            Cluster(3, https_proxy=issuer.url, no_proxy="127.0.0.1",
                    SSL_CERT_FILE=os.path.abspath("ca.pem")) as cluster:
        client = cluster.nodes[1].client
        subscription = {"id": "s", "kind": "PROVIDER_KIND_CHATGPT_SUBSCRIPTION"}
        eventually(lambda: accepts(client.UpsertProvider, provider=subscription))
        # A code works once, also if the cluster has no key yet to seal what it was exchanged for.
        codes = map("code-{}".format, itertools.count())
        eventually(lambda: accepts(client.CompleteChatGptLogin, provider_id="s", code=next(codes),
                                   code_verifier="verifier", redirect_uri="http://localhost:1455"))
        client.SyncProviderModels(provider_id="s")
        (signed_in,) = client.GetLlmConfig().providers
        expect((signed_in.chatgpt_email, signed_in.has_key), ("ada@example.org", True))

        chat = {"provider_id": "s", "model_id": signed_in.catalog[0].id}
        client.SetModelAllowed(allowed=True, **chat)
        client.AssignRole(role="summarizer", **chat)
        # A chat model is no embedder, but goes on chatting.
        client.SetEmbedder(embedder={"kind": "EMBEDDER_KIND_REMOTE", **chat})
        for node in cluster.nodes:
            eventually(lambda: (status := node.client.GetEmbedderStatus()).detail == chat["model_id"]
                       and status.state == status.STATE_READY)
            expect(answer(node), SENTENCE)
