"""Calls the methods of a running node by their names, with their fields as arguments:

    node = connect()
    node.AddEpisode(group_id="home", session_id="chat", content=b"hello")

The classes of the messages come from the schema, once:

    protoc --proto_path=proto --python_out=examples proto/kelbrant/v1/*.proto
"""

import os
import sys

import grpc
from google.protobuf.struct_pb2 import Struct
from google.protobuf.symbol_database import Default as message_classes
from kelbrant.v1 import (admin_inspect_pb2, admin_pb2, debug_log_pb2, delegation_pb2,
                         llm_config_pb2, memory_pb2, pack_pb2, prompts_pb2, query_pb2,
                         settings_pb2)

SCHEMAS = [memory_pb2, query_pb2, llm_config_pb2, prompts_pb2, delegation_pb2, settings_pb2,
           admin_pb2, admin_inspect_pb2, debug_log_pb2, pack_pb2]


class Client:
    def __init__(self, channel):
        self.channel = channel

    def __getattr__(self, name):
        for schema in SCHEMAS:
            for service in schema.DESCRIPTOR.services_by_name.values():
                if name in service.methods_by_name:
                    return self._method(service, service.methods_by_name[name])
        raise AttributeError(f"no service has a method {name}")

    def _method(self, service, method):
        request, reply = (message_classes().GetSymbol(message.full_name)
                          for message in (method.input_type, method.output_type))
        streams = method.client_streaming
        kind = (self.channel.stream_unary if streams else
                self.channel.unary_stream if method.server_streaming else self.channel.unary_unary)
        send = kind(f"/{service.full_name}/{method.name}", request.SerializeToString,
                    reply.FromString)

        def call(*requests, **fields):
            """A method that takes a stream is given the fields of each request as a dictionary, and
            one that answers with a stream returns the replies as they come."""
            given = (request(**each) for each in requests) if streams else request(**fields)
            return send(given, metadata=self.headers(method.name))

        return call

    def headers(self, method):
        """What goes along with a call. An agent with a grant signs it here (agent.py)."""
        return []


def connect(address=os.environ.get("KELBRANT_ADDRESS", "127.0.0.1:50051")):
    """Waits half a minute for the node. Calls take as long as they need."""
    # An answer may be longer than the 4 MiB that gRPC expects.
    options = [("grpc.enable_http_proxy", 0), ("grpc.max_receive_message_length", -1)]
    channel = grpc.insecure_channel(address, options)
    ready = grpc.channel_ready_future(channel)
    try:
        ready.result(timeout=1)
    except grpc.FutureTimeoutError:
        print(f"Waiting for a node at {address}", file=sys.stderr)
        try:
            ready.result(timeout=29)
        except grpc.FutureTimeoutError:
            raise SystemExit(f"No node answers at {address}. KELBRANT_ADDRESS names another.")
    return Client(channel)


def struct(**values):
    """The form in which a script takes its parameters."""
    fields = Struct()
    fields.update(values)
    return fields


ASKING = "who whom whose what when where which do does did".split()


def keywords(question):
    """The question without the words that only ask. Searches by words would find other questions by
    them. "How" and "why" stay, since the node tells by them what kind of answer is wanted."""
    words = [word for word in question.split() if word.strip("?!.,").lower() not in ASKING]
    return " ".join(words) or question
