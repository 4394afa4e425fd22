"""What clients see of a cluster's shards: who serves which group, and answers from all of them."""

import uuid

import grpc

from harness import (Cluster, Node, check, eventually, expect, group_on, leader_named_by,
                     query_pb2, struct)


def first_column(reply):
    return [getattr(row.values[0], row.values[0].WhichOneof("kind")) for row in reply.rows]


def asked_of(node, script, epoch=0, **params):
    """The answer, or the refusal."""
    try:
        return first_column(node.client.ExecuteCypher(query=script, params=struct(**params),
                                                      routing_epoch=epoch))
    except grpc.RpcError as error:
        return error


ONE = "UNWIND [1] AS one RETURN one"


def leader_of(cluster, group):
    """The node that serves the group, once it is the only one and the others name it."""
    answers = [asked_of(node, ONE, group_id=group) for node in cluster.nodes]
    serving = [id for id, answer in enumerate(answers) if answer == [1]]
    named = [leader_named_by(answer) for answer in answers if answer != [1]]
    if len(serving) == 1 and all(leader and leader.leader_addr and
                                 leader.leader_node == serving[0] for leader in named):
        return serving[0]


@check
def three_nodes_answer_as_one():
    groups = [group_on(shard, 3) for shard in (1, 2, 3)]
    ids = [str(uuid.UUID(int=number + 1)) for number in range(12)]
    with Cluster(3, "--owner-shards", "3") as cluster:
        def cypher(script, **params):
            return first_column(cluster.call("ExecuteCypher", query=script, params=struct(**params)))

        for number in range(9):
            cypher("CREATE (:Entity {uuid: $id, group_id: $group_id, name: $name})", id=ids[number],
                   group_id=groups[number % 3], name=f"entity {number}")
        # Each node comes to lead one shard.
        eventually(lambda: {leader_of(cluster, group) for group in groups} == {0, 1, 2},
                   seconds=200)
        for node in cluster.nodes:
            # Each answers from its own replicas, which may be a moment behind.
            eventually(lambda: asked_of(node, "MATCH (n:Entity) RETURN count(n)") == [9])
            expect(asked_of(node, "MATCH (n:Entity) RETURN n.name ORDER BY n.name DESC LIMIT 3"),
                   ["entity 8", "entity 7", "entity 6"])
            refusal = asked_of(node, ONE, epoch=2**40, group_id=groups[0])
            expect(refusal.code(), grpc.StatusCode.FAILED_PRECONDITION)
            details = dict(refusal.trailing_metadata())["grpc-status-details-bin"]
            expect(query_pb2.RoutingError.FromString(details).HasField("routing_stale"), True)

        # An edge to another shard is found there too, though its target is made later.
        cypher("CREATE (:Entity {uuid: $a, group_id: $group_id})-[:KNOWS {uuid: $edge}]->"
               "(:Entity {uuid: $b, group_id: $other})", a=ids[9], b=ids[10], edge=ids[11],
               group_id=groups[0], other=groups[1])
        cypher("CREATE (:Entity {uuid: $b, group_id: $group_id})", b=ids[10], group_id=groups[1])
        find = "MATCH ()-[r:KNOWS {uuid: $edge}]->() RETURN r.uuid"
        eventually(lambda: cypher(find, edge=ids[11], group_id=groups[1]) == [ids[11]])
        cypher("MATCH ()-[r:KNOWS {uuid: $edge}]->() DELETE r", edge=ids[11], group_id=groups[0])
        eventually(lambda: cypher(find, edge=ids[11], group_id=groups[1]) == [])


@check
def a_relationship_is_one_and_has_two_ends():
    """Also if a script does not say whose it is, or both ends live on different shards."""
    homes = [group_on(shard, 3) for shard in (1, 2, 3)]
    with Node("--owner-shards", "3") as node:
        def create(source, target, **params):
            ids = {name: str(uuid.uuid4()) for name in ("ada", "knows", "bob")}
            expect(asked_of(node, "CREATE (:Entity {uuid: $ada, group_id: $source, name: 'Ada'})"
                                  "-[:KNOWS {uuid: $knows, group_id: $source, fact: 'a friend'}]->"
                                  "(:Entity {uuid: $bob, group_id: $target, name: 'Bob'})",
                            source=source, target=target, **ids, **params), [])
            return ids

        for home in homes:
            ids = create(home, home)
            expect(asked_of(node, "MATCH ({uuid: $ada})-[r]->(b) RETURN b.name", **ids), ["Bob"])
            expect(asked_of(node, "MATCH ({uuid: $bob})<-[r]-(a) RETURN a.name", **ids), ["Ada"])
            refusal = asked_of(node, "MATCH (b {uuid: $bob}) DELETE b", **ids)
            expect(refusal.code(), grpc.StatusCode.FAILED_PRECONDITION)

        ids = create(*homes[:2], group_id=homes[0])
        asked_of(node, "CREATE (:Entity {uuid: $bob, group_id: $group_id, name: 'Bob'})",
                 group_id=homes[1], **ids)
        find = "MATCH (a)-[r {uuid: $knows}]->(b) RETURN "
        # The copy comes to the other shard in a moment.
        eventually(lambda: asked_of(node, find + "r.fact", group_id=homes[1], **ids) == ["a friend"])
        expect(asked_of(node, find + "a.name + b.name", **ids), ["AdaBob"])
        # From whichever end it is looked for, and it goes with either.
        for end in ("(b:Entity)", "(b {uuid: $bob})"):
            for group in ({}, {"group_id": homes[0]}):
                expect(asked_of(node, f"MATCH (a)-[r]->{end} WHERE r.uuid = $knows RETURN a.name",
                                **ids, **group), ["Ada"])
        asked_of(node, "MATCH (b {uuid: $bob}) DETACH DELETE b", group_id=homes[0], **ids)
        expect(asked_of(node, find + "r.fact", group_id=homes[0], **ids), [])
        eventually(lambda: asked_of(node, find + "r.fact", group_id=homes[1], **ids) == [])
