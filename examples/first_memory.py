from uuid import uuid4

from client import connect, struct

node = connect()

# Keep what was said in a session, and read it back.
node.AddEpisode(group_id="home", session_id="monday", content=b"Ada moves to London.")
turns = node.GetSessionBuffer(group_id="home", session_id="monday").items
print("Said last:", turns[0].message.content.decode())

# Keep a node of the graph, and find it.
node.ExecuteCypher(query="CREATE (:Person {uuid: $uuid, name: 'Ada', city: 'London'})",
                   params=struct(uuid=str(uuid4())))
answer = node.ExecuteCypher(query="MATCH (p:Person {name: 'Ada'}) RETURN p.city")
print("Ada lives in", answer.rows[0].values[0].string_value)
