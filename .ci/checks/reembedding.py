"""Vectors are carried along to a new embedder, whatever happens meanwhile."""

import json
import uuid

import grpc

from harness import ModelServer, Node, accepts, check, eventually, expect, struct

PEOPLE = 300
SLOWLY = [{"route": "embeddings", "delay": 0.2}]
COUNT = ("MATCH (n:Entity) WHERE vector.similarity.cosine(n.name_embedding, $like) IS NOT NULL"
         " RETURN count(n)")


def texts_asked(models):
    """Those of each request for vectors."""
    return [json.loads(request["body"])["input"] for request in models.requests("embeddings")]


@check
def vectors_follow_a_new_embedder_also_through_a_crash():
    with open("script.json", "w") as script:
        json.dump(SLOWLY, script)
    with ModelServer("--dimensions", "8", "--script", "script.json") as models, Node() as node:
        provider = {"id": "p", "kind": "PROVIDER_KIND_OPENAI_COMPAT", "base_url": models.url}
        eventually(lambda: accepts(node.client.UpsertProvider, provider=provider, api_key="key"))
        embedder = {"kind": "EMBEDDER_KIND_REMOTE", "provider_id": "p", "model_id": "m"}
        node.client.SetEmbedder(embedder={**embedder, "dim": 4})
        people = [{"uuid": str(uuid.uuid4()), "name": f"Person {number}"}
                  for number in range(PEOPLE)]
        for script in ("CREATE (:Entity {uuid: row.uuid, name: row.name, group_id: 'g'})",
                       "MATCH (n {uuid: row.uuid})"
                       " CALL db.create.setNodeVectorProperty(n, 'name_embedding', [1, 2, 3, 4])"):
            node.client.ExecuteCypher(query=f"UNWIND $rows AS row {script}",
                                      params=struct(rows=people))

        for _ in range(2):
            try:
                node.client.SetEmbedder(embedder={**embedder, "dim": 8})
                assert False, "it did not ask whether the vectors may be made anew"
            except grpc.RpcError as refusal:
                expect(refusal.code(), grpc.StatusCode.FAILED_PRECONDITION)
            # Removing the provider removes its embedder, but not the vectors.
            node.client.RemoveProvider(provider_id="p")
            node.client.UpsertProvider(provider=provider, api_key="key")
        node.client.SetEmbedder(embedder={**embedder, "dim": 8}, reembed_ack=True)

        # A node looks for such work as soon as it starts.
        node.kill()
        node.start()
        eventually(lambda: len(texts_asked(models)) >= 2)
        node.kill()
        node.start()
        eventually(lambda: not node.client.GetLlmConfig().reembed_in_progress)

        # A node also tries its embedder when it starts.
        asked = [text for texts in texts_asked(models) for text in texts if text != "warm-up"]
        expect(len(set(asked)), PEOPLE)
        assert len(asked) <= PEOPLE + 64, f"{len(asked)} texts were paid for"
        rows = node.client.ExecuteCypher(query=COUNT, params=struct(like=[1] * 8)).rows
        expect(rows[0].values[0].int_value, PEOPLE)
