// An operator switches capture on, follows the log through the death of the node, and empties it.

import { address, ask, equal, given, inBrowser, picture } from "./browser.mjs";

await inBrowser(async (page) => {
  const button = (name) => page.getByRole("button", { name, exact: true });

  await page.goto(address("logs"));
  await page.getByText("Nothing is captured").waitFor();
  await picture(page, "logs-off");
  await page.getByLabel("Capture events").check();
  await page.getByText("No events yet").waitFor();
  await ask("tell", "home", given.markup);
  await button("episode ingested — enrichment pending").first().click();
  await page.getByRole("dialog").getByText(given.markup, { exact: true }).first().waitFor();
  await picture(page, "logs-event");
  await page.keyboard.press("Escape");

  // The list stands still while somebody is in it.
  await ask("tell", "work", "Hello.");
  await page.getByRole("button", { name: /^Show .* new event/ }).click();
  await page.getByRole("cell", { name: "work" }).first().waitFor();

  await ask("kill");
  await page.getByText("no answer from").first().waitFor();
  await page.getByRole("cell", { name: "work" }).first().waitFor();
  await ask("start");
  await ask("tell", "away", "I am back.");
  await page.getByRole("cell", { name: "away" }).first().waitFor();
  await picture(page, "logs-filled");

  await page.getByLabel("Category").selectOption("API");
  await page.getByLabel("Group").fill("work");
  await page.keyboard.press("Enter");
  await page.getByRole("cell", { name: "away" }).waitFor({ state: "hidden" });
  await page.getByRole("cell", { name: "work" }).first().waitFor();
  await page.getByLabel("Status").selectOption("error");
  await page.getByText("No event matches").waitFor();
  await picture(page, "logs-none");
  await button("Show all events").click();
  await page.getByRole("cell", { name: "away" }).first().waitFor();

  // More happens during a pause than a page holds: the list begins anew, without a gap.
  await button("● Live").click();
  await ask("tell much");
  await button("❚❚ Paused").click();
  await page.getByRole("heading", { name: "500 events", exact: true }).waitFor();
  await button("Older events").click();
  await page.getByRole("heading", { name: /^[6-9]\d\d events$/ }).waitFor();

  await button("Truncate").click();
  equal(await page.getByLabel("Keep the newest N events per node:").inputValue(), "1000");
  await page.getByLabel("Keep the newest N events per node:").fill("1");
  await page.keyboard.press("Enter");
  await page.getByText(/\d+ events? deleted/).waitFor();
  await button("Close").click();
  await page.getByRole("heading", { name: "1 event", exact: true }).waitFor();

  const calls = [];
  page.on("request", (request) => calls.push(request.url()));
  await button("Clear").click();
  for (const words of ["", "delete", "DELETE "]) {
    await page.getByLabel("Type DELETE to confirm").fill(words);
    await page.keyboard.press("Enter");
  }
  await picture(page, "logs-clear");
  equal(calls.filter((url) => url.endsWith("/ClearLogs")).length, 0);

  // A deletion goes on without its dialog, and still tells that it failed.
  const fails = async (route) => {
    await button("Close").click();
    await route.abort();
  };
  await page.route("**/ClearLogs", fails, { times: 1 });
  await page.getByLabel("Type DELETE to confirm").fill("DELETE");
  await page.keyboard.press("Enter");
  await page.getByText(/^no answer from/).waitFor();
  await picture(page, "logs-not-cleared");

  await button("Clear").click();
  await page.getByLabel("Type DELETE to confirm").fill("DELETE");
  await page.keyboard.press("Enter");
  await page.getByText("1 event deleted").waitFor();
  await button("Close").click();
  await page.getByText("No events yet").waitFor();
});
