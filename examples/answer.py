from datetime import datetime, timezone

from client import connect, keywords, struct

node = connect()
SAID = {"kind": "BM25", "index": "episode_content"}
LEARNED = {"kind": "COSINE", "vkind": 1}
TEXTS = """UNWIND $uuids AS uuid
           OPTIONAL MATCH (turn {uuid: uuid})
           OPTIONAL MATCH ()-[fact {uuid: uuid}]->()
           RETURN coalesce(fact.valid_at, turn.valid_at), fact.fact,
                  turn.origin_source_class, turn.content"""


def spoken(source_class, text):
    return f"{'Assistant' if source_class else 'User'}: {text}"


def known(since, fact, source_class, text):
    day = datetime.fromtimestamp(since.timestamp_us / 1e6, timezone.utc).date()
    words = fact.string_value or spoken(source_class.int_value, text.string_value)
    return f"{day}: {words}" if since.timestamp_us else words


def answer(user, session, question):
    # What all earlier sessions have left.
    found = node.Search(group_ids=[user], query=keywords(question),
                        recipe={"retrievers": [SAID, LEARNED]}, limit=20)
    uuids = [result.uuid for result in found.results]
    texts = node.ExecuteCypher(query=TEXTS, params=struct(uuids=uuids, group_id=user))
    memory = "\n".join(known(*row.values) for row in texts.rows)

    # This session, with the question.
    here = {"group_id": user, "session_id": session}
    node.AddEpisode(content=question.encode(), origin={"actor_id": f"user:{user}"}, **here)
    turns = sorted(node.GetSessionBuffer(**here).items, key=lambda turn: turn.seq)
    talk = "\n".join(spoken(turn.message.origin.source_class, turn.message.content.decode())
                     for turn in turns)

    today = datetime.now(timezone.utc).date()
    reply = node.Generate(system=f"You are an assistant. Today is {today}. You remember:\n{memory}",
                          user=talk).text
    node.AddEpisode(content=reply.encode(), origin={"source_class": "SOURCE_CLASS_LLM"}, **here)
    return reply


if __name__ == "__main__":
    print(answer("ada", "next week", "What do you know about me?"))
