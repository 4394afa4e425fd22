#!/usr/bin/python3 -B
"""Stands in for every model provider that Kelbrant can talk to, for tests and for a first try
without an account. It understands nothing: unless a script says otherwise, a chat gets a fixed
sentence, a structured call the smallest answer that fits its schema, and texts that share words get
similar vectors.

    tools/stand-in-models.py [--port N] [--dimensions N] [--script FILE] [--story FILE] [--ca FILE]
                             [--grpc] [--hub FOLDER]

It speaks the dialects of OpenAI-compatible servers, OpenRouter, Anthropic, watsonx and the ChatGPT
subscription, with the sign-ins of the last two, on one port and below any path, and refuses with
status 400 what a strict provider would refuse. With --ca it is also an HTTPS proxy that answers for
their fixed addresses; the file gets the certificate to trust. With --grpc it also serves the
inference service. With --hub it also stands in for the Hugging Face hub, with the models that lie in
FOLDER/OWNER/NAME.

A script is a list of rules, and the first that fits a request decides:

    [{"route": "chat", "model": "m", "schema": "Facts", "contains": "Ada",    all of these optional
      "answer": "text, or the JSON of a structured answer",
      "parrot": true,                     the answer is the prompt's first example
      "cut_off": true,                    the answer ends at the limit of tokens
      "merge": {"usage": {"cost": 1}},    into the reply
      "body": "a whole reply", "status": 503, "headers": {"Retry-After": "1"},
      "delay": 0.5, "cut": 100,           close the connection after so many bytes
      "endless": true,
      "times": 1}]                        then the rule is spent

"contains" looks at the whole request as it was sent, in which quotes have a backslash. Prompts also
quote earlier turns.

With --story it also understands what that file says about a story (stand_in_story.py).

The routes are chat, embeddings, rerank, messages, watsonx, token, responses, sign_in, models and
hub. The script is replaced by POST /stand-in/script; GET /stand-in/requests lists what was asked so
far, each with the number of its connection and how many were being answered; POST /stand-in/forget
clears that.
"""

import argparse
import base64
import hashlib
import json
import math
import os
import re
import ssl
import subprocess
import sys
import tempfile
import threading
import time
import urllib.parse
from concurrent import futures
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

from stand_in_story import Story, parroted

SENTENCE = "This is the stand-in model server, which understands nothing."
NO_FACT = "This is the stand-in model server, which finds no fact of its story in this prompt."
HOSTS = ("api.openai.com", "openrouter.ai", "api.anthropic.com", "chatgpt.com", "auth.openai.com",
         "iam.cloud.ibm.com", "us-south.ml.cloud.ibm.com", "huggingface.co", "cdn-lfs.hf.co")
ROUTES = {"/chat/completions": "chat", "/embeddings": "embeddings", "/rerank": "rerank",
          "/v1/messages": "messages", "/ml/v1/text/chat": "watsonx", "/identity/token": "token",
          "/responses": "responses", "/oauth/token": "sign_in"}
MODELS = ("stand-in-chat", "stand-in-embed")
BOUNDS = {"minimum", "maximum", "exclusiveMinimum", "exclusiveMaximum", "multipleOf", "minLength",
          "maxLength", "minItems", "maxItems", "uniqueItems", "minProperties", "maxProperties"}


class Refused(Exception):
    """The request breaks a rule of its provider."""


def require(condition, rule):
    if not condition:
        raise Refused(rule)


def check_strict(schema, root=True):
    """What providers demand of a schema that they hold a model to."""
    require(isinstance(schema, dict), "a schema is an object")
    require(not root or schema.get("type") == "object", "the root of a schema must be an object")
    require(not BOUNDS & schema.keys(), "a strict schema has no bounds")
    if schema.get("type") == "object":
        properties = schema.get("properties", {})
        require(schema.get("additionalProperties") is False, "additionalProperties must be false")
        require(sorted(schema.get("required", [])) == sorted(properties),
                "every property must be required")
        for part in properties.values():
            check_strict(part, False)
    for part in schema.get("anyOf", []):
        check_strict(part, False)
    if "items" in schema:
        check_strict(schema["items"], False)


def smallest(schema):
    """The shortest instance of a schema."""
    if "enum" in schema:
        return schema["enum"][0]
    if "anyOf" in schema:
        return None if {"type": "null"} in schema["anyOf"] else smallest(schema["anyOf"][0])
    kind = schema.get("type")
    if isinstance(kind, list):
        kind = "null" if "null" in kind else kind[0]
    if kind == "object":
        return {name: smallest(part) for name, part in schema.get("properties", {}).items()}
    return {"array": [], "string": "", "integer": 0, "number": 0, "boolean": False}.get(kind)


def schema_in(text):
    """The schema that an instruction quotes."""
    decoder = json.JSONDecoder()
    for start in re.finditer(r"\{", text):
        try:
            found, _ = decoder.raw_decode(text, start.start())
        except ValueError:
            continue
        if "type" in found:
            return found
    return {"type": "object"}


def jwt(**claims):
    parts = ({"alg": "none"}, {"iat": int(time.time()), "jti": time.monotonic_ns(), **claims})
    return ".".join(base64.urlsafe_b64encode(json.dumps(part).encode()).decode().rstrip("=")
                    for part in parts) + ".none"


def words(text):
    return re.findall(r"\w+", text.lower())


def embed(text, dimensions):
    vector = [0.0] * dimensions
    for word in words(text) or [""]:
        digest = int.from_bytes(hashlib.blake2b(word.encode(), digest_size=8).digest(), "big")
        vector[digest % dimensions] += 1.0
    length = math.sqrt(sum(value * value for value in vector))
    return [value / length for value in vector]


def shared_words(query, document):
    asked = set(words(query))
    return len(asked & set(words(document))) / max(len(asked), 1)


class State:
    def __init__(self, options):
        self.dimensions = options.dimensions
        self.lock = threading.Lock()
        self.hub = options.hub
        self.script = []
        self.story = None
        self.requests = []
        self.busy = 0
        self.connections = 0
        self.tokens = set()
        self.spent = set()  # codes and refresh tokens of sign-ins, which work once
        self.vectors = {}

    def rule_for(self, route, model, schema_name, text):
        with self.lock:
            for rule in self.script:
                if (rule.get("route", route) == route and rule.get("model", model) == model
                        and rule.get("schema", schema_name) == schema_name
                        and rule.get("contains", "") in text and rule.get("times", 1) > 0):
                    if "times" in rule:
                        rule["times"] -= 1
                    return dict(rule)
        return {}

    def embed(self, text):
        """As JSON: long vectors are slow to print, and tests repeat their texts."""
        found = self.vectors.get(text)
        if found is None:
            found = self.vectors[text] = json.dumps(embed(text, self.dimensions))
        return found


def merged(reply, extra):
    for name, value in extra.items():
        if isinstance(value, dict) and isinstance(reply.get(name), dict):
            merged(reply[name], value)
        else:
            reply[name] = value
    return reply


class Handler(BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    disable_nagle_algorithm = True
    wbufsize = -1

    def setup(self):
        super().setup()
        with self.server.state.lock:
            self.server.state.connections += 1
            self.connection_number = self.server.state.connections

    def log_message(self, *_):
        pass

    def do_CONNECT(self):  # the proxy: from here on the client believes to talk to that host
        if not self.server.tls:
            self.send_error(501)
            return
        self.wfile.write(b"HTTP/1.1 200 Connection established\r\n\r\n")
        self.wfile.flush()
        self.connection = self.server.tls.wrap_socket(self.connection, server_side=True)
        self.rfile = self.connection.makefile("rb", -1)
        self.wfile = self.connection.makefile("wb", -1)
        self.close_connection = False
        while not self.close_connection:
            self.handle_one_request()
        self.connection.close()

    def do_GET(self):
        if self.path == "/stand-in/requests":
            with self.server.state.lock:
                self.reply(200, self.server.state.requests)
        elif self.server.state.hub and re.search(r"/(resolve|resolve-cache|lfs)/", self.path):
            self.take_model_file()
        elif self.path.split("?")[0].endswith("/models"):
            self.take("models", "")
        else:
            self.reply(404, {"error": {"message": "no such route"}})

    def do_POST(self):
        state = self.server.state
        content = self.rfile.read(int(self.headers.get("Content-Length", 0)))
        path = self.path.split("?")[0]
        if path == "/stand-in/script":
            with state.lock:
                state.script = json.loads(content)
            self.reply(200, {})
            return
        if path == "/stand-in/story":
            state.story = Story(json.loads(content))
            self.reply(200, {})
            return
        if path == "/stand-in/forget":
            with state.lock:
                state.requests = []
            self.reply(200, {})
            return
        route = next((name for end, name in ROUTES.items() if path.endswith(end)), None)
        if route is None:
            self.reply(404, {"error": {"message": "no such route"}})
            return
        body = content.decode(errors="replace")
        self.take(route, body)

    def take_model_file(self):
        """As the hub does: behind a redirect, and what is large behind another, to a server of its
        own."""
        self.enter("hub", "")
        self.leave()
        model, step, revision, file = re.fullmatch(
            r"/(.+?)/(resolve|resolve-cache|lfs)/([^/]+)/([^/]+)", self.path).groups()
        rule = self.server.state.rule_for("hub", model, "", self.path)
        time.sleep(rule.get("delay", 0))
        path = os.path.join(self.server.state.hub, model, file)
        if "status" in rule or not os.path.isfile(path):
            self.reply(rule.get("status", 404), rule.get("body", ""), rule.get("headers", {}))
            return
        with open(path, "rb") as stored:
            content = stored.read()
        commit = hashlib.sha1(model.encode()).hexdigest()
        large = file.endswith(".safetensors")
        next_step = {"resolve": f"/{model}/resolve-cache/{revision}/{file}"}
        digest = hashlib.sha1(b"blob %d\0" % len(content) + content)
        if large:
            next_step["resolve-cache"] = f"https://cdn-lfs.hf.co/{model}/lfs/{commit}/{file}"
            digest = hashlib.sha256(content)
        status, headers = (302 if step in next_step else 200), {"X-Repo-Commit": commit}
        if step in next_step:
            headers |= {"Location": next_step[step], "X-Linked-Size": str(len(content)),
                        "X-Linked-ETag": f'"{digest.hexdigest()}"'}
        self.reply(status, b"" if status == 302 else content, headers | rule.get("headers", {}),
                   rule.get("cut"))

    def enter(self, route, body):
        state = self.server.state
        with state.lock:
            state.busy += 1
            state.requests.append({"route": route, "path": self.path, "busy": state.busy,
                                   "headers": {name.lower(): value
                                               for name, value in self.headers.items()},
                                   "connection": self.connection_number, "body": body})

    def take(self, route, body):
        self.enter(route, body)
        try:
            # Sign-ins send forms.
            request = json.loads(body) if "{" in body else dict(urllib.parse.parse_qsl(body))
            require(isinstance(request, dict), "the body must be an object")
            self.answer(route, request, body)
        except (Refused, KeyError, TypeError, ValueError) as fault:
            self.leave()
            self.reply(400, {"error": {"message": f"{type(fault).__name__}: {fault}",
                                       "type": "invalid_request_error"}})

    def leave(self):
        with self.server.state.lock:
            self.server.state.busy -= 1

    def answer(self, route, request, body):
        schema, name = self.schema_of(route, request)
        if schema is not None and name is not None:
            check_strict(schema)
        rule = self.server.state.rule_for(route, request.get("model", request.get("model_id", "")),
                                          name or "", body)
        time.sleep(rule.get("delay", 0))
        text = rule.get("answer")
        if rule.get("parrot"):
            text = parroted(schema, request["messages"][-1]["content"])
        if text is None:
            text = self.unscripted_answer(schema, request)
        text = text if isinstance(text, str) else json.dumps(text)
        reply = getattr(self, "answer_" + route)(request, text, rule.get("cut_off", False))
        if "merge" in rule:
            reply = merged(reply, rule["merge"])
        status = rule.get("status", 200)
        if "status" in rule and "body" not in rule:
            reply = {"error": {"message": "as scripted"}}
        self.leave()
        self.reply(status, rule.get("body", reply), rule.get("headers", {}), rule.get("cut"),
                   rule.get("endless", False))

    def unscripted_answer(self, schema, request):
        story = self.server.state.story
        prompts = [str(message["content"]) for message in request.get("messages", [])]
        if schema is None:
            if story is None:
                return SENTENCE
            return story.retell("\n".join(prompts)) or NO_FACT
        return (story and story.answer(schema, prompts[-1])) or smallest(schema)

    def schema_of(self, route, request):
        """The schema of a structured call, with its name if the model is held to it."""
        if route in ("chat", "watsonx"):
            form = request.get("response_format")
            if form is None:
                return None, None
            if form["type"] == "json_schema":
                require(route == "chat", "watsonx has no schemas")
                require(form["json_schema"]["strict"] is True, "strict must be true")
                return form["json_schema"]["schema"], form["json_schema"]["name"]
            require(form == {"type": "json_object"}, "unknown response_format")
            system = "".join(message["content"] for message in request["messages"]
                             if message["role"] == "system")
            require("JSON" in system, "a system message must ask for JSON")
            return schema_in(system), None
        form = request.get({"messages": "output_config", "responses": "text"}.get(route), {})
        form = form.get("format")
        if form is None:
            return None, None
        require(form["type"] == "json_schema", "unknown format")
        if route == "responses":
            require(form["strict"] is True, "strict must be true")
        return form["schema"], form.get("name", "")

    def check_messages(self, messages, roles):
        require(isinstance(messages, list) and messages, "messages must not be empty")
        for message in messages:
            require(message["role"] in roles, f"no such role here: {message['role']}")
            require(isinstance(message["content"], (str, list)), "a message has content")
        return len(words(" ".join(json.dumps(message["content"]) for message in messages)))

    def answer_chat(self, request, text, cut_off):
        require(request["model"], "a model is needed")
        asked = self.check_messages(request["messages"], ("system", "user", "assistant"))
        require(all(request[name] is not None for name in request), "null is no value")
        return {"id": "chat-1", "object": "chat.completion", "created": 0,
                "model": request["model"],
                "choices": [{"index": 0, "finish_reason": "length" if cut_off else "stop",
                             "message": {"role": "assistant", "content": text}}],
                "usage": {"prompt_tokens": asked, "completion_tokens": len(words(text)),
                          "total_tokens": asked + len(words(text))}}

    def answer_watsonx(self, request, text, cut_off):
        state = self.server.state
        require(request["project_id"], "a project is needed")
        require("version=" in self.path, "a version is needed")
        require("model" not in request, "the model is named model_id")
        if self.headers.get("Authorization", "").removeprefix("Bearer ") not in state.tokens:
            return {"error": {"code": 401, "message": "not signed in"}}
        return self.answer_chat({**request, "model": request["model_id"]}, text, cut_off)

    def answer_token(self, _request, _text, _cut_off):
        now = int(time.time())
        token = jwt(exp=now + 3600)
        self.server.state.tokens.add(token)
        return {"access_token": token, "refresh_token": "none", "token_type": "Bearer",
                "expires_in": 3600, "expiration": now + 3600}

    def answer_sign_in(self, request, _text, _cut_off):
        form = {"authorization_code": "code", "refresh_token": "refresh_token"}
        once = request[form[request["grant_type"]]]
        require(request["client_id"] and once, "a client and what it has are needed")
        require("refresh_token" in request or (request["code_verifier"] and request["redirect_uri"]),
                "a code comes with its verifier and address")
        with self.server.state.lock:
            require(once not in self.server.state.spent, "invalid_grant")
            self.server.state.spent.add(once)
        account = {"chatgpt_account_id": "account-1", "chatgpt_plan_type": "plus"}
        return {"id_token": jwt(email="ada@example.org",
                                **{"https://api.openai.com/auth": account}),
                "access_token": jwt(exp=int(time.time()) + 3600),
                "refresh_token": f"refresh-{time.monotonic_ns()}"}

    def answer_models(self, _request, _text, _cut_off):
        if "client_version=" in self.path:
            require("chatgpt-account-id" in self.headers, "the header chatgpt-account-id is needed")
            return {"models": [{"slug": "stand-in-chat", "priority": 1, "visibility": "list"}]}
        return {"object": "list", "data": [{"id": name, "object": "model"} for name in MODELS]}

    def answer_messages(self, request, text, cut_off):
        require("anthropic-version" in self.headers, "the header anthropic-version is needed")
        require(request["model"] and request["max_tokens"] > 0, "max_tokens is needed")
        require(not {"temperature", "top_p"} & request.keys(), "this model takes no sampling")
        require(request.get("system", "text"), "the system text must not be empty")
        asked = self.check_messages(request["messages"], ("user", "assistant"))
        return {"id": "message-1", "type": "message", "role": "assistant",
                "model": request["model"], "content": [{"type": "text", "text": text}],
                "stop_reason": "max_tokens" if cut_off else "end_turn", "stop_sequence": None,
                "usage": {"input_tokens": asked, "output_tokens": len(words(text))}}

    def answer_responses(self, request, text, cut_off):
        require(request["model"] and request["instructions"], "instructions are needed")
        require(request["stream"] is True and request["store"] is False, "only unstored streams")
        require(not {"temperature", "top_p", "max_output_tokens", "max_tokens"} & request.keys(),
                "this backend takes no limits and no sampling")
        asked = self.check_messages(request["input"], ("user", "assistant"))
        response = {"id": "response-1", "object": "response", "model": request["model"],
                    "output": [], "usage": {"input_tokens": asked,
                                            "output_tokens": len(words(text)),
                                            "total_tokens": asked + len(words(text))}}
        half = len(text) // 2
        events = [{"type": "response.created", "response": response}]
        events += [{"type": "response.output_text.delta", "item_id": "item-1", "output_index": 0,
                    "content_index": 0, "delta": piece} for piece in (text[:half], text[half:])]
        events.append({"type": "response.incomplete" if cut_off else "response.completed",
                       "response": response})
        return "".join(f"event: {event['type']}\ndata: {json.dumps(event)}\n\n"
                       for event in events)

    def answer_embeddings(self, request, _text, _cut_off):
        texts = request["input"] if isinstance(request["input"], list) else [request["input"]]
        require(request["model"] and 0 < len(texts) <= 128, "1 to 128 texts are needed")
        require(all(texts), "no text may be empty")
        require(request["encoding_format"] == "float", "only floats")
        asked = len(words(" ".join(texts)))
        # Put together as text, since printing the numbers anew would take most of the time.
        data = ",".join('{"object":"embedding","index":%d,"embedding":%s}'
                        % (index, self.server.state.embed(text))
                        for index, text in enumerate(texts))
        return ('{"object":"list","model":%s,"data":[%s],"usage":{"prompt_tokens":%d,'
                '"total_tokens":%d}}' % (json.dumps(request["model"]), data, asked, asked))

    def answer_rerank(self, request, _text, _cut_off):
        require(request["model"] and request["documents"], "documents are needed")
        scores = [{"index": index, "relevance_score": shared_words(request["query"], document)}
                  for index, document in enumerate(request["documents"])]
        return {"results": sorted(scores, key=lambda score: -score["relevance_score"])}

    def reply(self, status, body, headers=None, cut=None, endless=False):
        content = body
        if not isinstance(body, bytes):
            content = (body if isinstance(body, str) else json.dumps(body)).encode()
        stream = content.startswith(b"event:") or content.startswith(b"data:")
        self.send_response(status)
        self.send_header("Content-Type", "text/event-stream" if stream else "application/json")
        for name, value in (headers or {}).items():
            self.send_header(name, value)
        if endless:
            self.close_connection = True
            self.end_headers()
            try:
                while True:
                    self.wfile.write(b" " * 65536)
            except OSError:
                return
        self.send_header("Content-Length", str(len(content)))
        self.end_headers()
        if cut is not None:
            self.close_connection = True
            content = content[:cut]
        self.wfile.write(content)
        self.wfile.flush()


class Server(ThreadingHTTPServer):
    request_queue_size = 512
    daemon_threads = True

    def handle_error(self, *_):
        pass  # clients may go away as they like


def mint(ca_file):
    """A throw-away authority, and a certificate of the fixed addresses."""
    with tempfile.TemporaryDirectory() as folder:
        new = ["openssl", "req", "-x509", "-nodes", "-newkey", "ec", "-pkeyopt",
               "ec_paramgen_curve:P-256"]
        names = ",".join(f"DNS:{host}" for host in HOSTS)
        authority, key, leaf = (os.path.join(folder, name) for name in ("ca.key", "key", "leaf"))
        subprocess.run([*new, "-subj", "/CN=stand-in", "-keyout", authority, "-out", ca_file],
                       check=True, stderr=subprocess.DEVNULL)
        subprocess.run([*new, "-subj", "/CN=stand-in-leaf", "-CA", ca_file, "-CAkey", authority,
                        "-addext", f"subjectAltName={names}", "-keyout", key, "-out", leaf],
                       check=True, stderr=subprocess.DEVNULL)
        tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        tls.load_cert_chain(leaf, key)
        return tls


def serve_grpc(state):
    """The inference service, on a port of its own."""
    import grpc
    with tempfile.TemporaryDirectory() as folder:
        proto = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "proto")
        subprocess.run(["protoc", f"--proto_path={proto}", f"--python_out={folder}",
                        "kelbrant/v1/inference.proto"], check=True)
        sys.path.insert(0, folder)
        from kelbrant.v1 import inference_pb2 as pb

    def answer_embed(request, _context):
        vectors = [pb.EmbedResponse.Vector(values=embed(text, state.dimensions))
                   for text in request.texts]
        return pb.EmbedResponse(embeddings=vectors, model=request.model)

    def answer_rerank(request, _context):
        scores = [shared_words(request.query, document) for document in request.documents]
        # So that a test can have one too few.
        rule = state.rule_for("rerank", request.model, "", request.query)
        return pb.RerankResponse(scores=scores[:rule.get("cut")], model=request.model)

    def answer_capabilities(_request, _context):
        return pb.GetCapabilitiesResponse(embeddings=True, rerank=True, embed_dim=state.dimensions,
                                          accelerator="none", version="stand-in")

    methods = {"Embed": (answer_embed, pb.EmbedRequest),
               "Rerank": (answer_rerank, pb.RerankRequest),
               "GetCapabilities": (answer_capabilities, pb.GetCapabilitiesRequest)}
    handlers = {name: grpc.unary_unary_rpc_method_handler(
        function, request_deserializer=request.FromString,
        response_serializer=lambda reply: reply.SerializeToString())
        for name, (function, request) in methods.items()}
    server = grpc.server(futures.ThreadPoolExecutor(8))
    server.add_generic_rpc_handlers(
        [grpc.method_handlers_generic_handler("kelbrant.v1.InferenceService", handlers)])
    port = server.add_insecure_port("127.0.0.1:0")
    server.start()
    return server, port


def main():
    parser = argparse.ArgumentParser(description=__doc__,
                                     formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--port", type=int, default=0, help="0 for any free one")
    parser.add_argument("--dimensions", type=int, default=256, help="of the vectors")
    parser.add_argument("--script", help="a file with rules")
    parser.add_argument("--story", help="a file with a story")
    parser.add_argument("--ca", help="be an HTTPS proxy too, and write its certificate here")
    parser.add_argument("--grpc", action="store_true", help="serve the inference service too")
    parser.add_argument("--hub", help="a folder of models to serve as the Hugging Face hub does")
    options = parser.parse_args()

    server = Server(("127.0.0.1", options.port), Handler)
    server.state = State(options)
    server.tls = mint(options.ca) if options.ca else None
    if options.script:
        with open(options.script, encoding="utf-8") as script:
            server.state.script = json.load(script)
    if options.story:
        with open(options.story, encoding="utf-8") as story:
            server.state.story = Story(json.load(story))
    known = f"nothing but the turns of {options.story}" if options.story else "nothing"
    print(f"This model server understands {known}. It is for tests.", flush=True)
    if options.grpc:
        grpc_server, port = serve_grpc(server.state)  # stops when it is dropped
        print(f"inference service on http://127.0.0.1:{port}", flush=True)
    print(f"listening on http://127.0.0.1:{server.server_port}", flush=True)
    try:
        server.serve_forever()
    except KeyboardInterrupt:
        pass


if __name__ == "__main__":
    main()
