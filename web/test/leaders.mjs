// In a cluster, one console shows the groups of all leaders. One of these ends, and the view shows the
// next one. Another ends, and it says what to do.

import { address, ask, equal, given, inBrowser } from "./browser.mjs";

const deadline = Date.now() + 300_000; // on a busy machine elections take their time

await inBrowser(async (page) => {
  await page.goto(address("cluster"));
  const leaders = async () => {
    const rows = page.getByRole("region", { name: "Shards" }).getByRole("row");
    const cells = await rows
      .getByRole("cell", { name: /^(node \d+|.*none known)/ })
      .allTextContents();
    return cells.map((cell) => Number(/^node (\d+)/.exec(cell)?.[1] ?? -1));
  };
  const until = async (condition) => {
    for (let shown; !condition((shown = await leaders())); await page.waitForTimeout(200)) {
      if (Date.now() > deadline) throw new Error(`the leaders are still ${shown}`);
    }
  };
  // Of the three shards, and of the group that keeps the cluster's metadata.
  const allLed = (shown) => shown.length === 4 && shown.every((leader) => leader >= 0);
  await until(allLed);

  // Whoever leads its shard, a group can be read here; and what was read of one is not shown for another.
  for (const group of given.groups) {
    await page.goto(address(`cypher?group=${group}`));
    await page.getByText(`$group_id is ${group}`).waitFor();
    equal(await page.getByRole("region", { name: "1 row" }).count(), 0);
    await page.getByRole("button", { name: "Run", exact: true }).click();
    await page.getByRole("cell", { name: group, exact: true }).waitFor();
  }
  await page.goto(address("cluster"));
  await until(allLed);

  const [lost] = await leaders();
  const survivor = given.ports[(lost + 1) % 3];
  await page.goto(address("cluster", survivor));
  if (survivor !== given.grpc) await page.getByRole("button", { name: "Connect to it" }).click();
  await until(allLed);
  await ask("kill", lost);
  await until((shown) => allLed(shown) && !shown.includes(lost));
  await page.getByRole("cell", { name: "no answer" }).waitFor({ timeout: 300_000 });
  equal(await page.getByRole("alert").count(), 0);

  // Without a majority nobody leads, and the console says who is missing.
  const next = (lost + 2) % 3;
  await ask("kill", next);
  const missing = [lost, next].sort().join(" and ");
  const outage = page.getByText(
    `Nodes ${missing} do not answer. Shards 1, 2, and 3 have no majority`,
  );
  await outage.waitFor({ timeout: 300_000 });
  await until((shown) => shown.every((leader) => leader < 0));
  const nodes = page.getByRole("region", { name: "Nodes" });
  equal(await nodes.getByRole("cell", { name: "none", exact: true }).count(), 3);
  // The page may have come from a node that is down by now.
  await page.getByRole("navigation").getByRole("link", { name: "Overview" }).click();
  await page.getByRole("heading", { name: "Overview", level: 1 }).waitFor();
  await outage.waitFor({ timeout: 300_000 });
});
