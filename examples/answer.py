from datetime import datetime, timezone

from client import connect, keywords, struct

node = connect()
SAID = {"kind": "BM25", "index": "episode_content"}
LEARNED = {"kind": "COSINE", "vkind": 1}
TEXTS = """UNWIND $uuids AS uuid
           OPTIONAL MATCH (turn {uuid: uuid})
           OPTIONAL MATCH ()-[fact {uuid: uuid}]->()
           RETURN coalesce(fact.fact, turn.content), turn.valid_at"""


def known(text, said_at):
    day = datetime.fromtimestamp(said_at.timestamp_us / 1e6, timezone.utc)
    return f"{day:%Y-%m-%d}: {text.string_value}" if said_at.timestamp_us else text.string_value


def spoken(turn):
    speaker = "Assistant" if turn.message.origin.source_class else "User"
    return f"{speaker}: {turn.message.content.decode()}"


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

    reply = node.Generate(system=f"You are an assistant. You remember:\n{memory}",
                          user="\n".join(map(spoken, turns))).text
    node.AddEpisode(content=reply.encode(), origin={"source_class": "SOURCE_CLASS_LLM"}, **here)
    return reply


if __name__ == "__main__":
    print(answer("ada", "next week", "What do you know about me?"))
