// A log that never ends: however many events have come, the page holds the newest, and about as many
// elements. `report` is called with what each amount took.

import { pathToFileURL } from "node:url";
import { address, equal, inBrowser } from "./browser.mjs";
import { bundled } from "./bundled.mjs";

const { StreamLogsResponseSchema, create, toBinary } = await bundled(
  `export { StreamLogsResponseSchema } from "./generated/kelbrant/v1/debug_log_pb.ts";
   export { create, toBinary } from "@bufbuild/protobuf";`,
);

function frame(flags, bytes) {
  const head = Buffer.alloc(5);
  head[0] = flags;
  head.writeUInt32BE(bytes.length, 1);
  return Buffer.concat([head, bytes]);
}

/** As a node would send them. */
function streamOf(amount) {
  const frames = Array.from({ length: amount }, (_, at) => {
    const eventId = Buffer.alloc(16);
    eventId.writeUInt32BE(at + 1);
    const event = {
      eventId,
      tsUs: BigInt(at + 1) * 1000n,
      category: 4,
      stage: 4,
      status: 1,
      groupId: "home",
      title: `search ${at + 1}`,
    };
    const item = { case: "event", value: event };
    return frame(0, toBinary(StreamLogsResponseSchema, create(StreamLogsResponseSchema, { item })));
  });
  return Buffer.concat([...frames, frame(0x80, Buffer.from("grpc-status: 0\r\n"))]);
}

export async function tail(report = () => {}) {
  const elements = [];
  for (const amount of [2000, 50_000]) {
    await inBrowser(async (page) => {
      let start;
      await page.route("**/*.LogService/StreamLogs", async (route) => {
        if (start) return; // it has told everything, and stays silent
        start = performance.now();
        await route.fulfill({
          headers: {
            "access-control-allow-origin": "*",
            "content-type": "application/grpc-web+proto",
          },
          body: streamOf(amount),
        });
      });
      await page.goto(address("logs"));
      await page.getByText(`search ${amount}`, { exact: true }).waitFor();
      report(amount, performance.now() - start);
      await page.getByText("The newest 2,000 events").waitFor();
      elements.push(await page.evaluate(() => document.querySelectorAll("*").length));
    });
  }
  equal(elements[1] <= 2 * elements[0], true);
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) await tail();
