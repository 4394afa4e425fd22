from client import connect, struct

node = connect()

# Keep what was said, and read it back.
node.AddEpisode(group_id="home", session_id="monday", content=b"Ada lives in London.")
turns = node.GetSessionBuffer(group_id="home", session_id="monday").items
print("The last turn:", turns[0].message.content.decode())

# Keep a fact as a graph, and ask for it.
node.ExecuteCypher(query="CREATE (:Person {name: 'Ada'})-[:LIVES_IN]->(:City {name: 'London'})")
answer = node.ExecuteCypher(query="MATCH (:Person {name: $who})-[:LIVES_IN]->(c) RETURN c.name",
                            params=struct(who="Ada"))
print("Ada lives in", answer.rows[0].values[0].string_value)
