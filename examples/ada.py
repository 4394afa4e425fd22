import os
import subprocess
import sys
import time
from datetime import datetime, timezone

from client import connect, struct

node = connect()

# With arguments, this first tells the node which models to use:
#   BASE_URL CHAT_MODEL EMBEDDING_MODEL [NAME_OF_THE_VARIABLE_WITH_THE_KEY]
if len(sys.argv) > 1:
    key = os.environ[sys.argv[4]] if len(sys.argv) > 4 else ""
    subprocess.run([sys.executable, f"{os.path.dirname(__file__)}/configure_provider.py",
                    *sys.argv[1:4]], env={**os.environ, "PROVIDER_KEY": key}, check=True)


def moment(day):
    return int(datetime.fromisoformat(day).replace(tzinfo=timezone.utc).timestamp()) * 1_000_000


# What Ada says over the years.
for day, words in [("2021-03-01", "I am Ada. I work at Acme and live in Berlin."),
                   ("2021-03-02", "I like tea."),
                   ("2023-09-15", "I started at Globex on 1 September."),
                   ("2024-02-10", "I moved to Lisbon yesterday.")]:
    node.AddEpisode(group_id="ada", session_id="chat", content=words.encode(),
                    t_ref_us=moment(day))


def facts(**when):
    by_words = {"kind": "BM25", "index": "edge_name_and_fact"}
    found = node.Search(group_ids=["ada"], query="Where does Ada work and live? What does she like?",
                        recipe={"retrievers": [by_words]}, filters=when)
    text = "MATCH ()-[fact:RELATES_TO {uuid: $uuid}]->() RETURN fact.fact"
    return sorted(node.ExecuteCypher(query=text, params=struct(uuid=result.uuid))
                  .rows[0].values[0].string_value for result in found.results)


# The node learns in the background.
while not any("Lisbon" in fact for fact in facts()):
    time.sleep(0.1)
print("Today:", *facts())
print("In June 2022:", *facts(as_of_us=moment("2022-06-01")))
