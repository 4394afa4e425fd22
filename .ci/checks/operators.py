"""What operators set or ask through one node holds for the whole cluster."""

import signal

from harness import Cluster, ModelServer, accepts, check, eventually, expect

PROMPT = {"role": "dream_consolidation", "base_version": "v1"}


def prompt_versions(cluster):
    return [node.client.GetPrompt(**PROMPT).prompt.effective_version for node in cluster.nodes]


def edit_prompt(node):
    """The revision that the edit got. An election may come first."""
    replies = []
    eventually(lambda: accepts(lambda: replies.append(
        node.client.UpdatePrompt(source="Hi", **PROMPT))))
    return replies[0].revision


def usage(node):
    """The calls of the cluster, and the nodes that have told theirs and that have not."""
    reply = node.client.GetLlmUsage()
    return (sum(row.calls for row in reply.rows), list(reply.nodes_reported),
            list(reply.unreachable_nodes))


@check
def prompts_and_usage_are_the_clusters():
    with ModelServer() as models, Cluster(3) as cluster:
        first, *others = cluster.nodes
        edit_prompt(first)  # the first election needs all nodes
        for late, other in [(0, 1), (1, 2), (2, 0)]:
            # An edit counts on from the last one also on a node that has missed that.
            cluster.nodes[late].process.send_signal(signal.SIGSTOP)
            before = edit_prompt(cluster.nodes[other])
            cluster.nodes[late].process.send_signal(signal.SIGCONT)
            revision = edit_prompt(cluster.nodes[late])
            assert revision > before, (revision, before)
        eventually(lambda: prompt_versions(cluster) == [f"v1+r{revision}"] * 3)
        first.kill()
        first.start()
        expect(prompt_versions(cluster), [f"v1+r{revision}"] * 3)

        provider = {"id": "p", "kind": "PROVIDER_KIND_OPENAI_COMPAT", "base_url": models.url}
        eventually(lambda: accepts(first.client.UpsertProvider, provider=provider))
        chat = {"provider_id": "p", "model_id": "stand-in-chat"}
        first.client.SetModelAllowed(allowed=True, **chat)
        first.client.AssignRole(role="summarizer", **chat)
        for node in cluster.nodes:
            eventually(lambda: accepts(node.client.Generate, user="Who is Ada?"))
        # A peer has three seconds to answer, which a busy machine may take.
        eventually(lambda: usage(others[0]) == (3, [0, 1, 2], []))
        first.kill()
        eventually(lambda: usage(others[0]) == (2, [1, 2], [0]))
