from uuid import uuid4

from client import connect, struct

node = connect()

# Keep what was said in a session, and read it back.
node.AddEpisode(group_id="home", session_id="monday", content=b"Ada moves to London.")
turns = node.GetSessionBuffer(group_id="home", session_id="monday").items
print("Said last:", turns[0].message.content.decode())

# Keep a node of the graph, and find it by a question.
node.ExecuteCypher(query="""CREATE (:Entity {uuid: $uuid, group_id: 'home', name: 'Ada',
                                             summary: 'A mathematician', city: 'London'})""",
                   params=struct(uuid=str(uuid4())))
words = {"kind": "BM25", "index": "node_name_and_summary"}
found = node.Search(group_ids=["home"], query="Which mathematicians do I know?",
                    recipe={"retrievers": [words]})
answer = node.ExecuteCypher(query="MATCH (p {uuid: $uuid}) RETURN p.city",
                            params=struct(uuid=found.results[0].uuid))
print("Ada lives in", answer.rows[0].values[0].string_value)
