// Pages that somebody else has made, in the browser of a person who runs a node without a gate.

import { once } from "node:events";
import { createServer } from "node:http";
import { equal, given, inBrowser } from "./browser.mjs";

const pages = createServer((_, reply) => reply.end("<title>A page</title>"));
await once(pages.listen(0, "127.0.0.1"), "listening");

/** Whether a page at this host can read what the node answers at that one. */
async function reads(page, host, nodeHost) {
  await page.goto(`http://${host}:${pages.address().port}/`);
  return page.evaluate(async (node) => {
    const headers = { "content-type": "application/grpc-web+proto" };
    const call = `http://${node}/kelbrant.v1.AdminInspectService/GetClusterStatus`;
    try {
      const reply = await fetch(call, { method: "POST", headers, body: new Uint8Array(5) });
      return reply.ok && (await reply.arrayBuffer()).byteLength > 5;
    } catch {
      return false;
    }
  }, `${nodeHost}:${given.grpc}`);
}

await inBrowser(
  async (page) => {
    for (const [host, nodeHost, expected] of [
      ["localhost", "localhost", true],
      ["named.test", "named.test", true],
      ["other.test", "127.0.0.1", false],
      // The name leads to the node, as its owner can arrange at any time.
      ["other.test", "other.test", false],
    ]) {
      equal([host, nodeHost, await reads(page, host, nodeHost)], [host, nodeHost, expected]);
    }
  },
  {
    flags: ["--host-resolver-rules=MAP *.test 127.0.0.1"],
    otherHosts: ["localhost", "named.test", "127.0.0.1"],
  },
).finally(() => pages.close());
