import time
from datetime import datetime, timezone

from client import connect, keywords, struct

node = connect()


def moment(day):
    return int(datetime.fromisoformat(day).replace(tzinfo=timezone.utc).timestamp()) * 1_000_000


# What Ada says over the years.
for day, words in [("2021-03-01", "I am Ada. I work at Acme and live in Berlin."),
                   ("2021-03-02", "I like tea."),
                   ("2023-09-15", "I started at Globex on 1 September."),
                   ("2024-02-10", "I moved to Lisbon yesterday.")]:
    node.AddEpisode(group_id="ada", session_id="chat", content=words.encode(),
                    t_ref_us=moment(day))


# What is true of her at a time.
def life(as_of_us):
    question = "Where does Ada work and live? What does she like?"
    facts = {"kind": "BM25", "index": "edge_name_and_fact"}
    found = node.Search(group_ids=["ada"], query=keywords(question), recipe={"retrievers": [facts]},
                        filters={"as_of_us": as_of_us})
    fact = "MATCH ()-[fact {uuid: $uuid}]->() RETURN fact.fact"
    return " ".join(sorted(node.ExecuteCypher(query=fact, params=struct(uuid=result.uuid))
                           .rows[0].values[0].string_value for result in found.results))


# The node reads the turns in the background.
while node.GetGroupStats(group_id="ada").enrich_queue_depth > 0:
    time.sleep(0.1)
print("Today:", life(time.time_ns() // 1000))
print("In June 2022:", life(moment("2022-06-01")))
