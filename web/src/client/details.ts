// The binary details of an error. The node sends a bare record, such as a RoutingError. The gRPC
// library would decode it as a google.rpc.Status and lose the error, so the trailer is renamed
// before the library sees it.

import { fromBinary, type DescMessage, type MessageShape } from "@bufbuild/protobuf";
import { ConnectError, decodeBinaryHeader } from "@connectrpc/connect";

const SENT = "grpc-status-details-bin";
const SEEN = "node-status-details-bin"; // of the same length, so that frames keep theirs
const TRAILERS = 0x80;

/** Finds the frame of trailers in a response that may be cut anywhere, and renames the details. */
function renameInTrailers(): TransformStream<Uint8Array, Uint8Array> {
  const head = new Uint8Array(5); // of the frame: its flags and its length
  let headSize = 0;
  let left = 0;
  let trailers: Uint8Array[] | undefined;
  return new TransformStream({
    transform(chunk, out) {
      let at = 0;
      let passed = 0; // the start of what can be passed on as it is
      while (at < chunk.length) {
        if (left === 0) {
          head[headSize++] = chunk[at++]!;
          if (headSize < head.length) continue;
          headSize = 0;
          left = new DataView(head.buffer).getUint32(1);
          if ((head[0]! & TRAILERS) === 0) continue;
          if (at > passed) out.enqueue(chunk.subarray(passed, at));
          passed = at;
          trailers = [];
        } else {
          const part = chunk.subarray(at, at + left);
          at += part.length;
          left -= part.length;
          if (!trailers) continue;
          trailers.push(part.slice());
          passed = at;
          if (left > 0) continue;
          out.enqueue(renamed(trailers));
          trailers = undefined;
        }
      }
      if (at > passed) out.enqueue(chunk.subarray(passed, at));
    },
  });
}

function renamed(parts: Uint8Array[]): Uint8Array {
  const bytes = new Uint8Array(parts.reduce((size, part) => size + part.length, 0));
  let at = 0;
  for (const part of parts) {
    bytes.set(part, at);
    at += part.length;
  }
  // Trailers are ASCII: texts are percent-encoded.
  const lines = new TextDecoder("latin1").decode(bytes).split("\r\n");
  const found = lines.findIndex((line) => line.toLowerCase().startsWith(SENT + ":"));
  if (found >= 0) {
    const start = lines.slice(0, found).reduce((size, line) => size + line.length + 2, 0);
    bytes.set(new TextEncoder().encode(SEEN), start);
  }
  return bytes;
}

export async function fetchWithDetails(url: RequestInfo | URL, init?: RequestInit) {
  const response = await fetch(url, init);
  const headers = new Headers(response.headers);
  const details = headers.get(SENT);
  if (details !== null) {
    headers.delete(SENT);
    headers.set(SEEN, details);
  }
  const body = response.body?.pipeThrough(renameInTrailers()) ?? null;
  return new Response(body, { status: response.status, headers });
}

/** What the node attached to its refusal, if it is such a record. */
export function detailOf<Desc extends DescMessage>(
  error: unknown,
  schema: Desc,
): MessageShape<Desc> | undefined {
  const value = error instanceof ConnectError ? error.metadata.get(SEEN) : null;
  if (value === null) return undefined;
  try {
    return fromBinary(schema, decodeBinaryHeader(value));
  } catch {
    return undefined;
  }
}
