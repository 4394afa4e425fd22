// What an operator waits for, in milliseconds; the median of five.

import { address, given, inBrowser } from "./browser.mjs";
import { tail } from "./tail.mjs";

const ROUNDS = 5;

async function median(measure) {
  const times = [];
  for (let round = 0; round < ROUNDS; ++round) times.push(await measure());
  return times.sort((a, b) => a - b)[ROUNDS >> 1];
}

const timed = async (work) => {
  const start = performance.now();
  await work();
  return performance.now() - start;
};

const report = (name, ms) => console.log(`${name.padEnd(28)} ${ms.toFixed(0).padStart(6)} ms`);

// Each time with a new browser, whose cache is empty.
const firstView = await median(async () => {
  let took;
  await inBrowser(async (page) => {
    took = await timed(async () => {
      await page.goto(address("overview"), { waitUntil: "commit" });
      await page.getByText("Up to date").waitFor();
    });
  });
  return took;
});
report("first-view", firstView);

for (const rows of [100, 10_000]) {
  const n = Array.from({ length: rows }, (_, at) => at);
  await inBrowser(async (page) => {
    const took = await median(async () => {
      await page.goto(address("cypher?group=bench"));
      await page.reload();
      await page
        .getByLabel("Cypher", { exact: true })
        .fill("UNWIND $n AS n RETURN n, n * n AS square");
      await page.getByLabel("Parameters").fill(JSON.stringify({ n }));
      return timed(async () => {
        await page.getByRole("button", { name: "Run", exact: true }).click();
        await page.getByRole("heading", { name: `${rows.toLocaleString("en-US")} rows` }).waitFor();
      });
    });
    report(`rows ${rows}`, took);
  });
}

await tail((events, took) => report(`tail ${events}`, took));
