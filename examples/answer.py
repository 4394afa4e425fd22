from datetime import datetime

from client import connect, keywords, struct

node = connect()
SAID = {"kind": "BM25", "index": "episode_content"}
LEARNED = {"kind": "COSINE", "vkind": 1}
TEXTS = """UNWIND $uuids AS uuid
           OPTIONAL MATCH (turn {uuid: uuid})
           OPTIONAL MATCH ()-[fact {uuid: uuid}]->()
           RETURN coalesce(fact.fact, turn.content), turn.valid_at"""


def line(text, said_at):
    day = datetime.fromtimestamp(said_at.timestamp_us / 1e6)
    return f"{day:%Y-%m-%d}: {text.string_value}" if said_at.timestamp_us else text.string_value


def answer(user, session, question):
    def keep(words, **origin):
        node.AddEpisode(group_id=user, session_id=session, content=words.encode(), origin=origin)

    found = node.Search(group_ids=[user], query=keywords(question),
                        recipe={"retrievers": [SAID, LEARNED]})
    uuids = [result.uuid for result in found.results]
    texts = node.ExecuteCypher(query=TEXTS, params=struct(uuids=uuids, group_id=user))
    memory = "\n".join(line(*row.values) for row in texts.rows)

    keep(question, actor_id=f"user:{user}")
    reply = node.Generate(system=f"You are an assistant. You remember:\n{memory}", user=question).text
    keep(reply, source_class="SOURCE_CLASS_LLM")
    return reply


print(answer("ada", "next week", "What do you know about me?"))
